import { useQuery } from '@tanstack/react-query'
import { documentNameOf } from '../../../common/knowledge'
import type { PublishPlatformMeta, UnfinishedPost } from '../../../common/platform-publish'
import { Badge } from '../../kit/badge'
import { ConfirmDialog } from '../../kit/confirm-dialog'
import { text } from '../../texts'
import { type PublishKnowledgeFile, readArticle } from '../prepare-article'

const t = text('workspace')

export interface PublishTarget extends Pick<PublishPlatformMeta, 'code' | 'name' | 'icon'> {
  /** The name of the account that is logged in, if the platform tells it. */
  account?: string
}

export function PublishConfirmDialog({
  file,
  platforms,
  unconfirmed,
  isBatch,
  onConfirm,
  onCancel,
}: {
  file: PublishKnowledgeFile
  platforms: PublishTarget[]
  /** Posts to these platforms whose outcome was lost. */
  unconfirmed: UnfinishedPost[]
  isBatch: boolean
  onConfirm(): void
  onCancel(): void
}) {
  const documentName = documentNameOf(file.filePath)
  const { data: title } = useQuery({
    queryKey: ['article-title', file.brandId, file.filePath],
    queryFn: async () => (await readArticle(file))?.title ?? documentName,
  })
  return (
    <ConfirmDialog
      open
      title={t('knowledge.editor.publishConfirmTitle')}
      description={
        isBatch
          ? t('knowledge.editor.publishConfirmMessageBatch', { count: platforms.length })
          : t('knowledge.editor.publishConfirmMessage')
      }
      confirmLabel={t('knowledge.editor.publishConfirmBtn')}
      cancelLabel={t('knowledge.editor.publishCancelBtn')}
      onConfirm={onConfirm}
      onCancel={onCancel}
    >
      <dl className="mt-3 grid grid-cols-[auto_1fr] gap-y-2 rounded-control border border-border p-3 text-body-sm">
        <dt className="text-muted-foreground">文章标题：</dt>
        <dd className="font-semibold wrap-anywhere">{title}</dd>
        <dt className="text-muted-foreground">{t('knowledge.editor.publishTargetPath')}：</dt>
        <dd className="wrap-anywhere">{documentName}</dd>
        <dt className="text-muted-foreground">{t('knowledge.editor.publishSelectPlatforms')}：</dt>
        <dd className="flex flex-wrap gap-1.5">
          {platforms.map(({ code, name, icon, account }) => (
            <Badge key={code} className="h-auto min-h-5 shrink whitespace-normal wrap-anywhere">
              {icon && <img src={icon} alt="" className="size-3.5" />}
              {account ? `${name}（账号：${account}）` : name}
            </Badge>
          ))}
        </dd>
      </dl>
      {unconfirmed.length > 0 && (
        <p role="alert" className="mt-3 rounded-control bg-warning-soft px-3 py-2 text-body-sm text-warning">
          {unconfirmed.map(post => post.platformName).join('、')}
          可能已经有这篇文章。请先到平台查看，避免重复发布。
        </p>
      )}
    </ConfirmDialog>
  )
}
