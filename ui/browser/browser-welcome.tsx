import { Globe, Sparkles } from 'lucide-react'
import { getPlatformName } from '../../common/platform-names'
import { pageSettings } from '../bridge'
import { getPlatformIconSrc } from '../kit/platform-logos'
import { text } from '../texts'

const t = text('workspace')

const DEFAULT_QUICK_LINKS = Object.entries(pageSettings.chatSiteUrls).map(([code, url]) => ({
  name: getPlatformName(code),
  url,
  icon: getPlatformIconSrc(code),
}))

/** Shown in place of the page while none is open. */
export const BrowserWelcome = ({ onNavigate }: { onNavigate: (url: string, quickLink: string) => void }) => (
  <div className="flex h-full flex-col items-center justify-center overflow-y-auto px-6 py-8 text-center">
    <Globe aria-hidden className="size-5 shrink-0 text-muted-foreground" />
    <h2 className="mt-2 text-heading">{t('browser.welcomeTitle')}</h2>
    <p className="text-body-sm text-secondary-foreground">{t('browser.welcomeSubtitle')}</p>
    <ul className="mt-6 grid w-full max-w-105 grid-cols-3 gap-2">
      {DEFAULT_QUICK_LINKS.map(({ name, url, icon }) => (
        <li key={name}>
          <button
            type="button"
            onClick={() => onNavigate(url, name)}
            className="flex h-20 w-full flex-col items-center justify-center gap-2 rounded-card border border-border text-body-sm transition-colors hover:bg-surface"
          >
            <img src={icon} alt="" className="size-6 rounded-chip" draggable={false} />
            {name}
          </button>
        </li>
      ))}
    </ul>
    <p className="mt-6 flex items-center gap-1.5 text-caption text-muted-foreground">
      <Sparkles aria-hidden className="size-3.5 shrink-0" />
      {t('browser.agentHint')}
    </p>
  </div>
)
