import { useQuery } from '@tanstack/react-query'
import { parseArticleFrontMatter, UNTITLED_ARTICLE } from '../../../common/front-matter'
import type { PublishPlatformMeta, UnfinishedPost } from '../../../common/platform-publish'
import { Badge } from '../../kit/badge'
import { ConfirmDialog } from '../../kit/confirm-dialog'
import { text } from '../../texts'
import { type PublishKnowledgeFile, readArticle } from '../prepare-article'

const t = text('workspace')

export function PublishConfirmDialog({
  file,
  documentName,
  platforms,
  unconfirmed,
  isBatch,
  onConfirm,
  onCancel,
}: {
  file: PublishKnowledgeFile
  documentName: string
  platforms: Pick<PublishPlatformMeta, 'code' | 'name' | 'icon'>[]
  /** Posts to these platforms whose outcome was lost. */
  unconfirmed: UnfinishedPost[]
  isBatch: boolean
  onConfirm(): void
  onCancel(): void
}) {
  // The platforms get the title from the text, not from the file's name.
  const { data: isUntitled } = useQuery({
    queryKey: ['article-untitled', file.brandId, file.filePath],
    async queryFn() {
      const article = await readArticle(file)
      return article !== undefined && parseArticleFrontMatter(article).title === UNTITLED_ARTICLE
    },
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
        <dt className="text-muted-foreground">{t('knowledge.editor.publishTargetPath')}：</dt>
        <dd className="wrap-anywhere">{documentName}</dd>
        <dt className="text-muted-foreground">{t('knowledge.editor.publishSelectPlatforms')}：</dt>
        <dd className="flex flex-wrap gap-1.5">
          {platforms.map(({ code, name, icon }) => (
            <Badge key={code}>
              {icon && <img src={icon} alt="" className="size-3.5" />}
              {name}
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
      {isUntitled && (
        <p role="status" className="mt-3 rounded-control bg-warning-soft px-3 py-2 text-body-sm text-warning">
          {t('knowledge.editor.publishUntitled', { title: UNTITLED_ARTICLE })}
        </p>
      )}
    </ConfirmDialog>
  )
}
