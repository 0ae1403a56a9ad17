import { ExternalLink } from 'lucide-react'
import type { MediaKind } from '../../../../common/media-delivery'
import { Button } from '../../../kit/button'
import { DialogClose, DialogTitle } from '../../../kit/dialog'
import { Segmented } from '../../../kit/segmented'
import { Hint } from '../../../kit/tooltip'
import { text } from '../../../texts'
import { openMediaDeliveryOrders } from '../../../workspace/media-delivery-links'

const t = text('workspace')

const TABS = [
  { value: 'news', label: t('mediaDelivery.workbench.tabNews') },
  { value: 'self_media', label: t('mediaDelivery.workbench.tabSelfMedia') },
] as const

export const WorkbenchHeader = ({
  articleTitle,
  activeTab,
  onTabChange,
}: {
  articleTitle: string
  activeTab: MediaKind
  onTabChange(tab: MediaKind): void
}) => (
  <header className="window-no-drag grid h-14 shrink-0 grid-cols-[1fr_auto_1fr] items-center gap-4 border-b border-border pr-4 pl-6">
    <div className="flex min-w-0 items-baseline gap-4">
      <DialogTitle className="shrink-0 pr-0">{t('mediaDelivery.workbench.title')}</DialogTitle>
      <span title={articleTitle} className="truncate text-body text-secondary-foreground">
        {articleTitle}
      </span>
    </div>
    <Segmented aria-label="媒体类型" options={TABS} value={activeTab} onValueChange={onTabChange} />
    <div className="flex items-center justify-end gap-3">
      <Hint text={t('mediaDelivery.workbench.viewOrdersTip')}>
        <Button variant="ghost" size="sm" onClick={openMediaDeliveryOrders}>
          {t('mediaDelivery.workbench.viewOrders')}
          <ExternalLink />
        </Button>
      </Hint>
      <DialogClose className="static" />
    </div>
  </header>
)
