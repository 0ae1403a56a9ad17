import { loginLabels, readButtons } from './_login-signs'

/** Clicks the page's login button to open the dialog for the user. Returns whether a button was found. */
export default function openLogin(): boolean {
  const button = readButtons().find(({ label }) => loginLabels.includes(label))
  button?.element.click()
  return button !== undefined
}
