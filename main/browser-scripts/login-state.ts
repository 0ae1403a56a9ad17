import { findButtons, hasLoginDialog, hasLoginIframe, hasPasswordField, isLoginPage } from './_login-signs'
import { hasSessionCookie, hasStoredSession, readCookies, readStorage } from './_login-storage'

export interface LoginState {
  isLoggedIn: boolean
  /** Ranges from 0 to 1, and is 0 when there is no page. */
  confidence: number
  /** The evidence that the result is based on. */
  indicators?: Record<string, boolean | number>
}

/** The domains of chat sites that store their sign-in in a site-specific way. */
const sites = {
  doubao: ['doubao.com'],
  qwen: ['tongyi.com', 'tongyi.aliyun.com', 'qianwen.com', 'qianwen.aliyun.com', 'chat.qwen.ai'],
  yuanbao: ['yuanbao.tencent.com'],
}

const isOn = (site: keyof typeof sites) =>
  sites[site].some(domain => location.hostname.toLowerCase().includes(domain))

/** Estimates whether the user is signed in to the site. */
export default function loginState(): LoginState {
  if (hasLoginIframe()) return { isLoggedIn: false, confidence: 0.95, indicators: { hasLoginIframe: true } }

  const signs = readSigns()
  const { isDoubaoUnlogged, isQwenUnlogged, isYuanbaoUnlogged } = signs
  const verdict = (isLoggedIn: boolean, confidence: number, reasons: Record<string, boolean> = {}) => ({
    isLoggedIn,
    confidence,
    indicators: { ...reasons, ...signs },
  })

  if (signs.hasLoginOverlay) return verdict(false, 0.95, { hasLoginOverlay: true })
  if (signs.hasPasswordField && isLoginPage()) return verdict(false, 0.9)
  if (isDoubaoUnlogged || isQwenUnlogged || isYuanbaoUnlogged)
    return verdict(false, 0.9, {
      platformSpecificUnlogged: true,
      isDoubaoUnlogged,
      isQwenUnlogged,
      isYuanbaoUnlogged,
    })
  if (signs.hasVisibleLoginButton && !signs.hasVisibleLogoutButton)
    return verdict(false, 0.85, { hasLoginButton: true })
  if (signs.hasAuthCookie || signs.hasLoginIndicator) return verdict(true, 0.7, { hasSessionCookie: true })
  return verdict(false, 0.3)
}

function readSigns() {
  const { hasLogin, hasLogout } = findButtons()
  const asksToLogIn = hasLogin && !hasLogout
  const cookies = readCookies()

  const qwenHasSsoTicketHash = !!cookies.get('tongyi_sso_ticket_hash')
  // These images are the user's avatar.
  const qwenRoundedFullImgCount = document.querySelectorAll('img.rounded-full').length
  const qwenHasLoggedInEvidence = isOn('qwen') && (qwenHasSsoTicketHash || qwenRoundedFullImgCount > 0)

  const yuanbaoHasYbToken = !!readStorage(storage => storage.getItem('yb_token'))
  const yuanbaoHasHyUserCookie = !!cookies.get('hy_user')
  const yuanbaoHasLoggedInEvidence = isOn('yuanbao') && (yuanbaoHasYbToken || yuanbaoHasHyUserCookie)

  return {
    hasVisibleLoginButton: hasLogin,
    hasVisibleLogoutButton: hasLogout,
    hasLoginIframe: false,
    hasLoginOverlay: hasLoginDialog(),
    hasPasswordField: hasPasswordField(),
    hasAuthCookie: hasSessionCookie(cookies),
    hasLoginIndicator: hasStoredSession(),
    // Anonymous visitors also have this cookie, so only its absence is meaningful.
    isDoubaoUnlogged: isOn('doubao') && (!cookies.get('flow_cur_user_sec_id') || asksToLogIn),
    isQwenUnlogged: isOn('qwen') && (asksToLogIn || !qwenHasLoggedInEvidence),
    qwenHasLoggedInEvidence,
    qwenHasSsoTicketHash,
    qwenRoundedFullImgCount,
    // The page may write its token late.
    isYuanbaoUnlogged: isOn('yuanbao') && asksToLogIn && !yuanbaoHasLoggedInEvidence,
    yuanbaoHasLoggedInEvidence,
    yuanbaoHasYbToken,
    yuanbaoHasHyUserCookie,
  }
}
