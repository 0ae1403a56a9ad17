import { loginLabels, readButtons } from './_login-signs'

/** Presses the page's own login button, so that the user finds the dialog open; answers whether there was one. */
export default function openLogin(): boolean {
  const button = readButtons().find(({ label }) => loginLabels.includes(label))
  button?.element.click()
  return button !== undefined
}
