import { ArrowUp, Bell, ExternalLink, FileText, Globe, MessageSquare, RefreshCw, Shield } from 'lucide-react'
import logo from '../../common/logo.svg'
import { pageSettings, webSiteUrl } from '../bridge'
import { Button } from '../kit/button'
import { cn } from '../kit/cn'
import { Spinner } from '../kit/spinner'
import { Hint } from '../kit/tooltip'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { useTrackScreen } from '../usage/use-track-screen'
import { CHANGELOG } from './changelog'
import { SettingsGroup } from './section-parts'
import { useAppUpdate } from './use-app-update'

const t = text('common')

const LINKS = [
  { type: 'website', icon: Globe, label: 'visitWebsite', path: '/' },
  { type: 'privacy', icon: Shield, label: 'privacyPolicy', path: '/privacy' },
  { type: 'terms', icon: FileText, label: 'termsOfService', path: '/terms' },
  { type: 'feedback', icon: MessageSquare, label: 'feedbackAndSupport', path: '/contact/support' },
] as const

const rowStyles = 'flex h-10 items-center justify-between gap-2 border-b border-border'

export function AboutSection() {
  useTrackScreen('settings_about', { isModal: true })
  return (
    <>
      <div className="flex items-center gap-3 border-b border-border py-4">
        <img src={logo} alt={`${t('appName')} Logo`} className="size-10" draggable={false} />
        <div>
          <h3 className="text-heading">{t('appName')}</h3>
          <p className="text-caption text-muted-foreground">{t('welcomeDesc')}</p>
        </div>
      </div>
      <div className={rowStyles}>
        {t('version')}
        <span className="text-secondary-foreground">{pageSettings.version}</span>
      </div>
      <div className={rowStyles}>
        {t('update.title')}
        <UpdateStatusRow />
      </div>
      {LINKS.map(({ type, icon: Icon, label, path }) => {
        const url = webSiteUrl(path)
        return (
          <a
            key={type}
            href={url}
            target="_blank"
            rel="noreferrer"
            onClick={() => tracker.track('settings_external_link_click', { link_type: type, url })}
            className={cn(rowStyles, 'transition-colors hover:text-primary')}
          >
            <Icon aria-hidden className="size-4 text-muted-foreground" />
            <span className="flex-1 truncate">{t(label, { host: new URL(url).hostname })}</span>
            <ExternalLink aria-hidden className="size-3.5 text-muted-foreground" />
          </a>
        )
      })}
      <SettingsGroup icon={RefreshCw} title={t('changelog')}>
        <Changelog />
      </SettingsGroup>
    </>
  )
}

function UpdateStatusRow() {
  const { status, percent, error, version, checking, isInstalling, checkForUpdates, restartAndInstall } =
    useAppUpdate()
  const noteStyles = 'flex items-center gap-1.5 text-caption text-secondary-foreground [&_svg]:size-3.5'
  if (status === 'downloaded')
    return (
      <Button
        size="xs"
        busy={isInstalling}
        className={cn(!isInstalling && 'animate-pulse')}
        onClick={restartAndInstall}
      >
        <ArrowUp />
        {t('update.restartAndInstall')}
      </Button>
    )
  if (status === 'downloading')
    return (
      <span className={noteStyles}>
        <span role="progressbar" aria-valuenow={percent} className="h-1 w-28 rounded-full bg-elevated">
          <span className="block h-full rounded-full bg-primary" style={{ width: `${percent}%` }} />
        </span>
        {percent}%
      </span>
    )
  if (checking || status === 'checking')
    return (
      <span className={noteStyles}>
        <Spinner />
        {t('update.checkingInline')}
      </span>
    )
  if (status === 'available')
    return (
      <span className={noteStyles}>
        <Bell />
        {t('update.foundNewVersion', { version })}
      </span>
    )
  const hasFailed = status === 'error'
  return (
    <Hint text={hasFailed ? error : t('update.checkForUpdates')} isSelectable={hasFailed}>
      <Button
        variant="ghost"
        size="xs"
        className={cn('-mr-2', hasFailed && 'text-destructive')}
        onClick={checkForUpdates}
      >
        {hasFailed ? <RefreshCw /> : <span className="size-1.5 rounded-full bg-success" />}
        {t(hasFailed ? 'update.checkFailedShort' : 'update.upToDate')}
      </Button>
    </Hint>
  )
}

const Changelog = () => (
  <ol className="mt-3 ml-1 flex flex-col gap-4 border-l border-border">
    {CHANGELOG.map(({ version, date, title, changes }, index) => (
      <li key={version} className="relative pl-5">
        <span
          className={cn(
            'absolute top-1.75 left-[-4.5px] size-2 rounded-full border',
            index === 0 ? 'border-primary bg-primary' : 'border-border-strong bg-popover',
          )}
        />
        <p className="flex items-baseline gap-2">
          <span className="font-semibold">{version}</span>
          <span className="text-caption text-muted-foreground">{date.replaceAll('-', '/')}</span>
        </p>
        {title && <p>{title}</p>}
        <ul className="list-disc pl-4 text-body-sm text-secondary-foreground">
          {changes.map(change => (
            <li key={change}>{change}</li>
          ))}
        </ul>
      </li>
    ))}
  </ol>
)
