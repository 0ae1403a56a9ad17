import { Globe } from 'lucide-react'
import { Badge } from '../../kit/badge'
import { cn } from '../../kit/cn'
import { Switch } from '../../kit/switch'
import { text } from '../../texts'
import { Card, EmptyBox, PlaceholderCard, Section } from '../section-parts'
import type { TrackablePlatform } from './use-platform-tracking'

const t = text('workspace')

export const PlatformTracking = ({
  loading,
  platforms,
  enabledPlatformCodes,
  togglingCode,
  onToggle,
}: {
  loading: boolean
  /** In display order. */
  platforms: TrackablePlatform[]
  enabledPlatformCodes: string[]
  togglingCode?: string
  onToggle(code: string): void
}) => (
  <Section icon={Globe} title={t('pt.title')} note={t('pt.description')}>
    {loading && <PlaceholderCard />}
    {!loading && platforms.length === 0 && <EmptyBox>{t('pt.empty')}</EmptyBox>}
    {platforms.length > 0 && (
      <Card>
        <ul className="divide-y divide-border">
          {platforms.map(({ code, name, isAvailable }) => (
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
              ) : (
                <Badge>{t('pt.comingSoon')}</Badge>
              )}
            </li>
          ))}
        </ul>
      </Card>
    )}
  </Section>
)
