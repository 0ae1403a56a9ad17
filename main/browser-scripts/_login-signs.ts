import { findAll, findElement, fullText, quickText } from './_components'
import { hasAnyOf } from './_page-text'

export const loginLabels = ['登录', '登陆', '立即登录', '手机号登录', '扫码登录', '登录/注册']
const logoutLabel = /退出|登出|注销|logout|sign.?out/is
const loginPageWords = ['login', 'signin', 'sign-in', '登录', '登陆', '账号', '密码']
export const loginFrameAddresses = ['passport', 'login.', 'auth.', 'sso.', 'account.']
/** "login" alone is not listed, because it also occurs in class names and code samples. */
const dialogWords = ['扫码登录', 'sign in']
/** Chat sites call their conversation a dialogue. */
export const DIALOG = '[class*="dialog"]:not([class*="dialogue"])'
export const dialogSelectors = [
  '[class*="modal"]',
  DIALOG,
  '[class*="overlay"]',
  '[class*="popup"]',
  '[class*="login"]',
]
const DIALOG_SIZE = 100

const hasBox = ({ width, height }: DOMRect) => width > 0 && height > 0

export const isLoginPage = () =>
  [location.href, document.title].some(text => hasAnyOf(text.toLowerCase(), loginPageWords))

export const hasPasswordField = () => findElement('input[type="password" i]') !== null

/** Returns all button-like elements with their texts. */
export const readButtons = () =>
  findAll('button, a, div, span, li, [role="button"]')
    .filter(
      element => element.getAttribute('aria-hidden') !== 'true' && hasBox(element.getBoundingClientRect()),
    )
    .map(element => ({
      element,
      label: `${quickText(element)} ${element.getAttribute('aria-label')?.trim() ?? ''}`.trim(),
    }))

export function findButtons() {
  const labels = readButtons().map(({ label }) => label)
  return {
    hasLogin: labels.some(label => loginLabels.includes(label)),
    hasLogout: labels.some(label => logoutLabel.test(label)),
  }
}

export const hasLoginIframe = () =>
  findAll<HTMLIFrameElement>('iframe').some(
    frame => hasBox(frame.getBoundingClientRect()) && hasAnyOf(frame.src.toLowerCase(), loginFrameAddresses),
  )

export const hasLoginDialog = () =>
  dialogSelectors.some(selector =>
    findAll(selector).some(element => {
      const { width, height } = element.getBoundingClientRect()
      return (
        width >= DIALOG_SIZE &&
        height >= DIALOG_SIZE &&
        hasAnyOf(fullText(element).toLowerCase(), dialogWords)
      )
    }),
  )
