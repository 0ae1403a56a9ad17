import { elementOfRef } from './_refs'

/** Reports whether the element is ready to be clicked. */
export default function clickReadiness({ ref }: { ref: string }): { found: boolean; ready: boolean } {
  const element = elementOfRef(ref)
  if (!element) return { found: false, ready: false }
  const { pointerEvents, display, visibility, opacity } = getComputedStyle(element)
  const isDisabled =
    element.hasAttribute('disabled') ||
    (element as HTMLButtonElement).disabled === true ||
    element.ariaDisabled === 'true' ||
    element.classList.contains('disabled') ||
    element.classList.contains('is-disabled')
  const isHidden =
    pointerEvents === 'none' || display === 'none' || visibility === 'hidden' || opacity === '0'
  return { found: true, ready: !isDisabled && !isHidden }
}
