import { Check, ExternalLink, Info, Plus } from 'lucide-react'
import type { ReactNode } from 'react'
import { detailOf, type MediaPlatformItem } from '../../../../common/media-delivery'
import { Badge } from '../../../kit/badge'
import { Button } from '../../../kit/button'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../../kit/dialog'
import { Hint } from '../../../kit/tooltip'
import { text } from '../../../texts'
import { formatMediaPublishDuration } from '../publish-duration'
import { AiPlatformMarks } from './ai-platform-marks'
import { detailFacts, supported } from './media-facts'

const t = text('workspace')

export function MediaDetailDialog({
  item,
  isSelected,
  onToggleSelect,
  onClose,
}: {
  item: MediaPlatformItem
  isSelected: boolean
  onToggleSelect(medium: MediaPlatformItem): void
  onClose(): void
}) {
  const { geo_rank, entrance_link, case_link, remark } = detailOf(item) ?? {}
  return (
    <Dialog open onClose={onClose} zIndex="z-[60]" className="max-w-160">
      <DialogHeader className="flex items-center gap-2 pr-14">
        <DialogTitle className="truncate pr-0">{item.name}</DialogTitle>
        <Badge>
          {t(
            item.resource_kind === 'news'
              ? 'mediaDelivery.detail.newsTag'
              : 'mediaDelivery.detail.selfMediaTag',
          )}
        </Badge>
        <DialogClose />
      </DialogHeader>
      <DialogContent className="flex flex-col gap-5 pt-4">
        <dl className="grid grid-cols-2 rounded-card bg-surface px-4 py-3 dark:bg-elevated [&_dd]:text-display-sm">
          <Fact label={t('mediaDelivery.detail.priceLabel')}>¥ {item.price}</Fact>
          <Fact label={t('mediaDelivery.detail.durationLabel')}>{formatMediaPublishDuration(item)}</Fact>
        </dl>
        <Section title={t('mediaDelivery.detail.parametersSection')}>
          <dl className="grid grid-cols-3 gap-x-4 gap-y-3">
            <Fact label={t('mediaDelivery.detail.geoTitle')}>{supported(geo_rank)}</Fact>
            <Fact
              label={t('mediaDelivery.detail.targetAi')}
              tip={t('mediaDelivery.detail.targetAiTip')}
              className="col-span-2"
            >
              <AiPlatformMarks medium={item} emptyText={t('mediaDelivery.detail.uncollected')} showNames />
            </Fact>
            {detailFacts(item).map(([label, value]) => (
              // The labels that the cards share end in a colon, which a label above its value does not need.
              <Fact key={label} label={label.replace(/: $/, '')}>
                {value}
              </Fact>
            ))}
          </dl>
        </Section>
        {(entrance_link || case_link) && (
          <Section title={t('mediaDelivery.detail.linksSection')}>
            <div className="flex gap-2">
              <LinkButton url={entrance_link} label={t('mediaDelivery.detail.viewEntrance')} />
              <LinkButton url={case_link} label={t('mediaDelivery.detail.viewCase')} />
            </div>
          </Section>
        )}
        {remark && (
          <Section title="发布须知与说明：">
            <p className="text-body-sm whitespace-pre-wrap text-secondary-foreground">{remark}</p>
          </Section>
        )}
      </DialogContent>
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          {t('common:close')}
        </Button>
        <Button
          data-autofocus
          variant={isSelected ? 'secondary' : 'default'}
          onClick={() => {
            onToggleSelect(item)
            if (!isSelected) onClose()
          }}
        >
          {isSelected ? <Check /> : <Plus />}
          {t(isSelected ? 'mediaDelivery.detail.alreadySelected' : 'mediaDelivery.detail.addToSelection')}
        </Button>
      </DialogFooter>
    </Dialog>
  )
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h3 className="mb-2 text-body font-semibold">{title}</h3>
    {children}
  </section>
)

const Fact = ({
  label,
  tip,
  className,
  children,
}: {
  label: string
  tip?: string
  className?: string
  children: ReactNode
}) => (
  <div className={className}>
    <dt className="flex items-center gap-1 text-caption text-muted-foreground">
      {label}
      {tip && (
        <Hint text={tip}>
          <Info aria-label={tip} className="size-3.5" />
        </Hint>
      )}
    </dt>
    <dd className="flex flex-wrap gap-x-3 text-body">{children}</dd>
  </div>
)

const LinkButton = ({ url, label }: { url?: string; label: string }) =>
  url && (
    <Button variant="outline" size="sm" onClick={() => window.open(url, '_blank', 'noopener,noreferrer')}>
      {label}
      <ExternalLink />
    </Button>
  )
