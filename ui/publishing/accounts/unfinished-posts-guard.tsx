import { useEffect } from 'react'
import { toast } from 'sonner'
import type { UnfinishedPost } from '../../../common/platform-publish'
import { checkBeforeClose } from '../../app/close-checks'
import { browserAPI, desktopAPI } from '../../bridge'
import { ConfirmDialog } from '../../kit/confirm-dialog'
import { useConfirm } from '../../kit/use-confirm'
import { useUnfinishedPosts } from './use-unfinished-posts'

/** Asks before the window closes while an article is being posted. */
export function UnfinishedPostsGuard() {
  const running = useUnfinishedPosts().filter(post => post.isRunning)
  const platforms = running.map(post => post.platformName).join('、')
  const title = running[0]?.title
  const { confirm, dialogProps } = useConfirm(running.length > 0)

  useEffect(() => {
    if (!platforms) return
    return checkBeforeClose(() =>
      confirm({
        title: '文章正在发布',
        description: `《${title}》正在发布到${platforms}。现在退出就收不到结果，文章可能已经发出却没有记录。`,
        confirmLabel: '仍然退出',
        cancelLabel: '继续等待',
        variant: 'destructive',
      }),
    )
  }, [title, platforms, confirm])

  return <ConfirmDialog {...dialogProps} />
}

/** Names the posts whose outcome was lost. */
export function tellOfLostOutcomes() {
  desktopAPI.platformPublish
    .listUnfinished()
    .then(({ data = [] }) => data.filter(post => !post.isRunning).forEach(tellOfLostOutcome))
    .catch(error => console.error('[Publishing] The unfinished posts could not be read:', error))
}

function tellOfLostOutcome({ id, title, platformName, loginUrl }: UnfinishedPost) {
  toast.warning(`《${title}》可能已经发布到${platformName}`, {
    id,
    description: '上次没有收到发布结果。请先到平台查看；如已发出，可在「发布内容追踪」中添加链接。',
    duration: Infinity,
    action: {
      label: '去平台查看',
      onClick(event) {
        event.preventDefault() // keeps the message until the user has read it
        void browserAPI.openWindow({ url: loginUrl, title: platformName })
      },
    },
    cancel: {
      label: '知道了',
      onClick: () => void desktopAPI.platformPublish.forgetUnfinished({ ids: [id] }),
    },
  })
}
