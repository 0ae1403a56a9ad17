import { useEffect } from 'react'
import { toast } from 'sonner'
import type { UnfinishedPost } from '../../../common/platform-publish'
import { checkBeforeClose } from '../../app/close-checks'
import { browserAPI, desktopAPI } from '../../bridge'
import { ConfirmDialog } from '../../kit/confirm-dialog'
import { useConfirm } from '../../kit/use-confirm'

/** Asks before the window closes while an article is being posted, and tells of posts whose outcome was lost. */
export function UnfinishedPostsGuard() {
  const { confirm, dialogProps } = useConfirm()

  useEffect(() => {
    listPosts()
      .then(posts => posts.filter(post => !post.isRunning).forEach(tellOfLostOutcome))
      .catch(error => console.error('[Publishing] The unfinished posts could not be read:', error))
  }, [])

  useEffect(
    () =>
      checkBeforeClose(async () => {
        const running = (await listPosts()).filter(post => post.isRunning)
        if (!running.length) return true
        const platforms = running.map(post => post.platformName).join('、')
        return confirm({
          title: '文章正在发布',
          description: `《${running[0].title}》正在发布到${platforms}。现在退出就收不到结果，文章可能已经发出却没有记录。`,
          confirmLabel: '仍然退出',
          cancelLabel: '继续等待',
          variant: 'destructive',
        })
      }),
    [confirm],
  )

  return <ConfirmDialog {...dialogProps} />
}

const listPosts = async () => (await desktopAPI.platformPublish.listUnfinished()).data ?? []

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
