/** Returns whether the document finishes loading within the timeout. */
export default function pageComplete({ timeout }: { timeout: number }): boolean | Promise<boolean> {
  if (document.readyState === 'complete') return true
  return new Promise(resolve => {
    addEventListener('load', () => resolve(true), { once: true })
    setTimeout(() => resolve(false), timeout)
  })
}
