import { useEffect } from 'react'
import { toast } from 'sonner'
import type { WindowEvents } from '../../common/ipc/events'
import type { PublishStatusChange } from '../../common/publish-records'
import { desktopAPI, isDesktopMode } from '../bridge'
import { showPublishRecords } from '../publishing/records/show-publish-records'
import { useWorkspaceStore } from '../workspace-store'

/** Shows notifications about the progress of paid publications on every screen. */
export function useMediaDeliveryNotification() {
  useEffect(() => {
    if (!isDesktopMode()) return
    const { onStatusChanged, onPaidOrderFound } = desktopAPI.mediaDelivery
    const stop = [onStatusChanged(changes => changes.forEach(show)), onPaidOrderFound(confirmPayment)]
    return () => {
      for (const off of stop) off()
    }
  }, [])
}

/** Without this, a user whose checkout was cut off might pay for the same article again. */
const confirmPayment = ({ articleTitle, mediaCount }: WindowEvents['media-delivery:paid-order-found']) =>
  toast.success(`《${articleTitle}》的订单已付款`, {
    description: `已提交给 ${mediaCount} 家媒体，请勿重复支付`,
    duration: Number.POSITIVE_INFINITY,
    closeButton: true,
  })

function show(change: PublishStatusChange) {
  const { mediaName, articleTitle, failureMessage } = change
  const isOpenBrand = useWorkspaceStore.getState().currentBrand?.id === change.brandId
  const action = (label: string) =>
    isOpenBrand ? { label, onClick: () => showPublishRecords(articleTitle, change.id) } : undefined

  switch (change.newStatus) {
    case 'processing':
      return toast.info(`【${mediaName}】已开始出稿处理`, { description: `《${articleTitle}》` })
    case 'published':
      return toast.success(`【${mediaName}】发布成功`, {
        description: isOpenBrand ? '已出稿，点击前往信源页面查看正式链接' : `《${articleTitle}》已成功出稿`,
        action: action('查看文章'),
      })
    case 'failed':
      return toast.error(`【${mediaName}】发布失败`, {
        description: `原因：${failureMessage || '媒体已退稿'}（款项将自动原路退回）`,
        action: action('查看详情'),
      })
  }
}
