/*
 * Renders one row per listed platform, with a switch if the platform is available. It holds no
 * state: `enabledPlatformCodes` decides which switches are on, and a click only passes the
 * platform's code to `onToggle`. An unavailable platform gets a link for entering a key or a badge
 * instead, depending on what `usesKeys` says about the unfiltered list.
 */
import { Globe } from 'lucide-react'
import { PRACTICE_PLATFORM, usesKeys } from '../../../common/practice'
import { webSiteUrl } from '../../bridge'
import { Badge } from '../../kit/badge'
import { Button } from '../../kit/button'
import { cn } from '../../kit/cn'
import { ErrorState } from '../../kit/placeholders'
import { Switch } from '../../kit/switch'
import { text } from '../../texts'
import { openInBrowser } from '../../workspace/media-delivery-links'
import { Card, EmptyBox, PlaceholderCard, Section } from '../section-parts'
import type { TrackablePlatform } from './use-platform-tracking'

const t = text('workspace')

/** The practice platform is withdrawn once a key has been entered. */
const isListed = ({ code, isAvailable }: TrackablePlatform) => isAvailable || code !== PRACTICE_PLATFORM

export const PlatformTracking = ({
  loading,
  hasFailed,
  onReload,
  platforms,
  enabledPlatformCodes,
  togglingCode,
  onToggle,
}: {
  loading: boolean
  /**
   * Does not hide the list: platforms that are passed along with a failure are still shown below
   * the error.
   */
  hasFailed: boolean
  onReload(): void
  /** In display order. */
  platforms: TrackablePlatform[]
  /**
   * The code of an unavailable platform may be in here without any visible effect, because its row
   * has no switch.
   */
  enabledPlatformCodes: string[]
  /**
   * The platform whose change is being stored. Only its own switch is disabled meanwhile.
   */
  togglingCode?: string
  /**
   * Gets no new position, so the receiver must work out from its own list whether the code is
   * added or removed.
   */
  onToggle(code: string): void
}) => (
  <Section icon={Globe} title={t('pt.title')} note={t('pt.description')}>
    {loading && <PlaceholderCard />}
    {hasFailed && <ErrorState title="平台列表加载失败" onRetry={onReload} />}
    {!loading && !hasFailed && platforms.length === 0 && <EmptyBox>{t('pt.empty')}</EmptyBox>}
    {platforms.length > 0 && (
      <Card>
        <ul className="divide-y divide-border">
          {platforms.filter(isListed).map(({ code, name, isAvailable }) => (
            <li key={code} className="flex h-11 items-center justify-between gap-4">
              <span className={cn('truncate text-body', !isAvailable && 'text-muted-foreground')}>
                {name}
              </span>
              {isAvailable ? (
                <Switch
                  aria-label={name}
                  checked={enabledPlatformCodes.includes(code)}
                  disabled={togglingCode === code}
                  onCheckedChange={() => onToggle(code)}
                />
              ) : usesKeys(platforms) ? (
                <Button
                  variant="link"
                  size="sm"
                  aria-label={`${t('pt.enterKey')}：${name}`}
                  onClick={() => openInBrowser(webSiteUrl('/dashboard'))}
                >
                  {t('pt.enterKey')}
                </Button>
              ) : (
                <Badge>{t('pt.comingSoon')}</Badge>
              )}
            </li>
          ))}
        </ul>
      </Card>
    )}
    {usesKeys(platforms) && platforms.filter(isListed).some(({ isAvailable }) => !isAvailable) && (
      <p className="text-caption text-muted-foreground">{t('pt.keyHint')}</p>
    )}
  </Section>
)
