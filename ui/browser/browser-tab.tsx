import { ArrowLeft, ArrowRight, RotateCw, X } from 'lucide-react'
import { type ReactNode, type RefObject, useEffect, useRef } from 'react'
import { Button, type ButtonProps } from '../kit/button'
import { cn } from '../kit/cn'
import { Input } from '../kit/field'
import { IconButton } from '../kit/icon-button'
import { MiddleDot } from '../kit/middle-dot'
import { Waiting } from '../kit/placeholders'
import { text } from '../texts'
import { useTrackScreen } from '../usage/use-track-screen'
import type { WindowBrowserState } from './browser-state'
import { BrowserWelcome } from './browser-welcome'
import { useBrowserKeys } from './use-browser-keys'
import { useEmbeddedBrowser } from './use-embedded-browser'
import { usePageArea } from './use-page-area'

const t = text('workspace')

/** The controls around the embedded page. The page itself is layered over the empty area between them. */
export function BrowserTab({ brandId }: { brandId: string }) {
  useTrackScreen('workspace_tab_browser')
  const browser = useEmbeddedBrowser(brandId)
  const addressField = useRef<HTMLInputElement>(null)
  useBrowserKeys(browser.state, browser.release, () => addressField.current?.focus())
  const area = useRef<HTMLDivElement>(null)
  usePageArea(area)
  return (
    <div className="flex h-full flex-col">
      <Toolbar {...browser} addressField={addressField} />
      {browser.state !== 'idle' && browser.occupyingBrand && (
        <p
          role="status"
          className="flex shrink-0 items-center gap-2 bg-info-soft px-4 py-1.5 text-caption text-info"
        >
          <Dot />
          {t('browser.otherBrandOccupying', { brand: browser.occupyingBrand })}
        </p>
      )}
      <div ref={area} className="min-h-0 flex-1">
        {browser.state === 'idle' && <BrowserWelcome onNavigate={browser.navigate} />}
        {browser.state === 'navigating' && <Waiting text={t('browser.status.navigating')} />}
      </div>
      <Footer {...browser} />
    </div>
  )
}

type Browser = ReturnType<typeof useEmbeddedBrowser>

function Toolbar(browser: Browser & { addressField: RefObject<HTMLInputElement | null> }) {
  const { state, address, error, pending, addressField: field } = browser
  const isIdle = state === 'idle'
  const step = { disabled: isIdle || !!pending }
  useEffect(() => {
    if (error && document.activeElement?.matches('body, web-view')) field.current?.focus()
  }, [error, field])
  return (
    <div role="toolbar" className="@container shrink-0 border-b border-border">
      <div className="flex h-12 items-center gap-2 px-3">
        <div className="flex shrink-0">
          <IconButton label={t('browser.goBack')} onClick={browser.goBack} {...step}>
            <ArrowLeft className="size-4" />
          </IconButton>
          <IconButton label={t('browser.goForward')} onClick={browser.goForward} {...step}>
            <ArrowRight className="size-4" />
          </IconButton>
          <IconButton label={t('browser.reload')} onClick={browser.reload} {...step}>
            <RotateCw className={cn((pending === 'reload' || pending === 'navigate') && 'animate-spin')} />
          </IconButton>
        </div>
        <div className="relative min-w-0 flex-1">
          <Input
            ref={field}
            value={address}
            onChange={event => browser.type(event.target.value)}
            onKeyDown={event => {
              if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
              // The page gets the focus, but not the line break that this key would type.
              event.preventDefault()
              event.currentTarget.blur()
              void browser.navigate(address)
            }}
            onFocus={event => event.target.select()}
            onBlur={browser.endTyping}
            placeholder={t('browser.urlPlaceholder')}
            aria-label={t('browser.urlInputLabel')}
            aria-invalid={!!error}
            aria-describedby={error ? 'address-error' : undefined}
            spellCheck={false}
            className="h-8 border-transparent bg-surface pr-8 text-body-sm text-ellipsis"
          />
          {address && (
            <IconButton
              label={t('browser.clear')}
              size="icon-xs"
              className="absolute top-1 right-1"
              onClick={browser.clear}
            >
              <X />
            </IconButton>
          )}
        </div>
        <StatusIndicator state={state} />
        <ControlButton {...browser} />
        {!isIdle && (
          <IconButton
            label={t('browser.close')}
            onClick={browser.close}
            // Stays enabled during navigation, so that a slow page can be abandoned.
            disabled={!!pending && pending !== 'navigate'}
          >
            <X className="size-4" />
          </IconButton>
        )}
      </div>
      {error && (
        <p id="address-error" role="alert" className="pr-3 pb-2 pl-29 text-caption text-destructive">
          {error}
        </p>
      )}
    </div>
  )
}

const tones = {
  navigating: ['bg-info-soft text-info', t('browser.status.navigating')],
  locked: ['bg-success-soft text-success', t('browser.status.locked')],
  awaiting_takeover: ['bg-warning-soft text-warning', t('browser.status.awaitingTakeover')],
  taken_over: ['bg-warning-soft text-warning', t('browser.status.takenOver')],
}

/** Pulses only at first, because an endless animation keeps the processor busy while the page is still. */
const Dot = ({ className }: { className?: string }) => (
  <span
    aria-hidden
    className={cn('size-1.5 shrink-0 animate-[pulse_2s_ease-in-out_3] rounded-full bg-current', className)}
  />
)

/** Shows who controls the page. */
const StatusIndicator = ({ state }: { state: WindowBrowserState }) => (
  <span role="status" className="contents">
    {state !== 'idle' && (
      <span
        className={cn(
          // A narrow panel needs the room for the address; the footer names the state as well.
          'flex h-6 shrink-0 items-center gap-1.5 rounded-full px-2.5 text-caption whitespace-nowrap @max-lg:sr-only',
          tones[state][0],
        )}
      >
        <Dot key={state} />
        {tones[state][1]}
      </span>
    )}
  </span>
)

/** Takes control of the page from the agent, or hands it back. */
function ControlButton({
  state,
  pending,
  takeOver,
  release,
  variant = 'outline',
}: Browser & Pick<ButtonProps, 'variant'>) {
  if (state === 'idle' || state === 'navigating') return null
  const isMine = state === 'taken_over'
  const action = isMine ? 'release' : 'takeover'
  return (
    <Button
      variant={variant}
      size="sm"
      busy={pending === action}
      disabled={!!pending}
      onClick={isMine ? release : takeOver}
    >
      {t(`browser.${action}`)}
    </Button>
  )
}

/** Explains what is happening and what the user may have to do. */
function Footer(browser: Browser) {
  const brand = browser.occupyingBrand
  const messages: Partial<Record<WindowBrowserState, [string, ReactNode]>> = {
    locked: [
      'text-success',
      <>
        {t('browser.agentOperating')}
        {brand && (
          <>
            <MiddleDot />
            {t('browser.otherBrandOperating', { brand })}
          </>
        )}
      </>,
    ],
    awaiting_takeover: ['text-warning', t('browser.takeoverPrompt', { reason: browser.reason ?? '' })],
    taken_over: [
      'text-warning',
      <>
        {t('browser.releasePrompt')}
        <span className="block text-caption text-muted-foreground">{t('browser.leavePage')}</span>
      </>,
    ],
  }
  const message = messages[browser.state]
  if (!message) return null
  return (
    <footer className="flex min-h-12 shrink-0 items-center gap-3 border-t border-border px-4 py-2">
      <Dot key={message[0]} className={cn('size-2', message[0])} />
      <p role="status" className="min-w-0 flex-1 text-body-sm">
        {message[1]}
      </p>
      <ControlButton {...browser} variant={browser.state === 'locked' ? 'outline' : 'default'} />
    </footer>
  )
}
