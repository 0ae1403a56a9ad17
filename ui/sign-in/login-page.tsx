import { Globe } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Navigate } from 'react-router'
import logo from '../../common/logo.svg'
import { drawBackdrop } from '../../common/sign-in-backdrop'
import { desktopAPI, isDesktopMode, webSiteUrl } from '../bridge'
import { Button } from '../kit/button'
import { getFriendlyErrorMessage } from '../requests/error-texts'
import { ApiError } from '../requests/errors'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { useTrackScreen } from '../usage/use-track-screen'
import { useAuth } from './auth-provider'
import { createPkcePair } from './code-challenge'

const t = text('login', 'common')

/** The minimum time for which the button shows its busy state. */
const MIN_OPENING_MS = 800

/** Opens the sign-in on the web site and handles the code that it returns. */
function useWebLogin() {
  const { exchangeDesktopCode } = useAuth()
  const [opening, setOpening] = useState(false)
  const [exchanging, setExchanging] = useState(false)
  const [hasOpened, setHasOpened] = useState(false)
  const [error, setError] = useState<string>()
  /** What helps against the error, if the error itself does not say it. */
  const [advice, setAdvice] = useState<string>()
  /** Maps each attempt's state parameter to its verifier. */
  const attempts = useRef(new Map<string, string>())
  const exchangedState = useRef<string>(undefined)
  const timer = useRef<number>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])

  useEffect(() => {
    if (!isDesktopMode()) return
    return desktopAPI.auth.onDeepLinkCallback(async ({ code, state }) => {
      // The page in the browser opens the link by itself and also has a button for it.
      if (state === exchangedState.current) return
      exchangedState.current = state
      setExchanging(true)
      setError(undefined)
      const verifier = attempts.current.get(state)
      attempts.current.delete(state)
      try {
        if (!verifier) throw new Error('登录请求已失效，请重新发起登录')
        await exchangeDesktopCode(code, state, verifier)
        tracker.track('login_success', { source: 'deep_link' })
      } catch (error) {
        tracker.track('login_failed', { source: 'deep_link', error: (error as Error).message })
        setError('登录失败，请重试')
        setAdvice(
          !verifier || (error instanceof ApiError && error.status < 500)
            ? '浏览器中的登录页面已失效，请点击下方按钮重新打开'
            : getFriendlyErrorMessage(error),
        )
      }
      exchangedState.current = undefined
      setExchanging(false)
    })
  }, [exchangeDesktopCode])

  const loading = opening || exchanging
  async function open() {
    if (!isDesktopMode() || loading) return
    setOpening(true)
    setHasOpened(true)
    setError(undefined)
    setAdvice(undefined)
    tracker.track('login_page_web_login_click')
    const start = Date.now()
    try {
      const state = crypto.randomUUID()
      const { verifier, challenge } = await createPkcePair()
      attempts.current.set(state, verifier)
      const reply = await desktopAPI.auth.openWebLogin(webSiteUrl('/dashboard/login'), state, challenge)
      if (reply.error) {
        attempts.current.delete(state)
        setError('无法打开登录页面，请检查默认浏览器设置')
      }
    } catch (error) {
      console.error('[Login] The web sign-in could not be opened:', error)
      setError('无法打开登录页面，请检查网络连接')
    }
    timer.current = window.setTimeout(() => setOpening(false), start + MIN_OPENING_MS - Date.now())
  }

  return { open, loading, error, advice, isWaiting: hasOpened && !error }
}

export function LoginPage() {
  useTrackScreen('login')
  const { user, error: endOfSession } = useAuth()
  const { open, loading, error, advice, isWaiting } = useWebLogin()
  const card = useRef<HTMLElement>(null)
  if (user) return <Navigate to="/" replace />
  return (
    <div className="relative flex h-full items-center justify-center p-6">
      <Backdrop card={card} />
      <div className="window-drag absolute inset-x-0 top-0 h-8" />
      <main
        ref={card}
        className="relative w-full max-w-105 rounded-dialog bg-card p-10 pb-9 shadow-menu dark:border dark:border-border"
      >
        <img src={logo} alt={t('appName')} className="size-12" draggable={false} />
        <h1 className="mt-6 text-display">{t('loginTitle')}</h1>
        <p role="status" className="mt-1 text-secondary-foreground">
          {isWaiting ? '请在打开的浏览器页面中登录' : (advice ?? endOfSession ?? t('webLoginSubtitle'))}
        </p>
        {error && (
          <p
            role="alert"
            aria-live="polite"
            className="mt-6 -mb-2 rounded-control bg-destructive-soft px-3 py-2 text-body-sm text-destructive"
          >
            {error}
          </p>
        )}
        <Button
          size="lg"
          className="mt-8 h-12 w-full rounded-card font-semibold"
          busy={loading}
          onClick={open}
        >
          <Globe className="size-4.5" />
          {t('openWebLogin')}
        </Button>
        <p className="mt-5 text-caption text-muted-foreground">
          {t('agreementPrefix')}
          <SiteLink page="terms">{t('userAgreement')}</SiteLink>
          {t('and')}
          <SiteLink page="privacy">{t('privacyPolicy')}</SiteLink>
        </p>
      </main>
    </div>
  )
}

function SiteLink({ page, children }: { page: 'terms' | 'privacy'; children: string }) {
  const url = webSiteUrl(`/${page}`)
  return (
    <a
      href={url}
      target="_blank"
      rel="noopener noreferrer"
      className="text-primary underline-offset-4 hover:underline"
      onClick={() => tracker.track('login_page_link_click', { link_type: page, url })}
    >
      {children}
    </a>
  )
}

/** The backdrop of sample answers in pale type, with one name highlighted. */
function Backdrop({ card }: { card: React.RefObject<HTMLElement | null> }) {
  const words = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // The card may already be unmounted during navigation to another page.
    const draw = () => card.current && drawBackdrop(words.current!, card.current)
    draw()
    const observer = new ResizeObserver(draw)
    observer.observe(words.current!)
    return () => observer.disconnect()
  }, [card])
  return (
    <div
      ref={words}
      aria-hidden
      className="absolute inset-0 grid place-content-center overflow-hidden pl-2 text-[40px] leading-[78px] font-semibold tracking-[8px] whitespace-pre text-decoration select-none [text-spacing-trim:space-all] [&_b]:text-primary"
    />
  )
}
