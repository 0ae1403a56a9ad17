import { toast } from 'sonner'
import { computeDocId } from '../../common/doc-id'
import { type Article, parseArticleFrontMatter } from '../../common/front-matter'
import { documentNameOf } from '../../common/knowledge'
import type { KnowledgePath } from '../../common/knowledge-path'
import { findImageSources } from '../../common/markdown-images'
import { desktopAPI } from '../bridge'
import { escapePath } from '../chat/files/file-paths'
import { text } from '../texts'
import { isTooLongByPictures } from '../viewers/markdown/embedded-pictures'

const t = text('workspace')

const MAX_TITLE_LENGTH = 200
const MAX_CONTENT_LENGTH = 200_000

export interface PublishKnowledgeFile {
  brandId: string
  filePath: KnowledgePath
}

export interface ArticleSource {
  knowledgeFile?: PublishKnowledgeFile | null
  /** Saves the opener's pending edits. */
  onFlushSave?(): Promise<unknown>
}

export interface PreparedArticle {
  brandId: string
  filePath: KnowledgePath
  docId: string
  articleTitle: string
  articleContent: string
}

/** Returns the article for a paid placement. If there is none, shows the reason and returns undefined. */
export async function prepareArticle(source: ArticleSource): Promise<PreparedArticle | undefined> {
  const { knowledgeFile } = source
  if (!knowledgeFile) return void toast.error(t('mediaDelivery.error.noFileSelected'))
  const { brandId, filePath } = knowledgeFile
  if (!brandId || !filePath) return void toast.error(t('mediaDelivery.error.invalidDocInfo'))
  try {
    await flushEdits(source)
    const article = await readArticle(knowledgeFile)
    if (!article) return void toast.error(t('mediaDelivery.error.readFailed'))
    const { title: articleTitle, body: articleContent } = article
    const problem = findProblem(articleTitle, articleContent)
    if (problem)
      return void toast.warning(problem, {
        description: isTooLongByPictures(articleContent, MAX_CONTENT_LENGTH)
          ? '超出的部分是文中的图片，请把它们换成网络图片链接'
          : undefined,
      })
    warnOfLocalImages(articleContent)
    return { brandId, filePath, docId: computeDocId(filePath), articleTitle, articleContent }
  } catch (error) {
    console.error('[PublishFlow] Failed to prepare the article:', error)
    toast.error(t('mediaDelivery.error.prepareFailed'))
  }
}

/** Logs a failure instead of throwing, so that publishing can go on. */
export async function flushEdits({ onFlushSave }: ArticleSource) {
  try {
    await onFlushSave?.()
  } catch (error) {
    console.warn('[PublishFlow] Failed to save pending edits:', error)
  }
}

/** Returns what the main process would publish, or undefined if the file cannot be read. */
export async function readArticle({ brandId, filePath }: PublishKnowledgeFile): Promise<Article | undefined> {
  const path = `/brands/${brandId}/${filePath}`
  const { data } = await desktopAPI.localfiles.readText(escapePath(path))
  return data === undefined ? undefined : parseArticleFrontMatter(data, documentNameOf(filePath))
}

/** Only the text goes to the media, so they cannot show pictures that are files on this computer. */
function warnOfLocalImages(content: string) {
  const count = [...findImageSources(content)].filter(({ source }) => !/^(https?|data):/i.test(source)).length
  if (count)
    toast.warning(`文章里的 ${count} 张本地图片不会随文发布`, {
      description: '如需配图，请先把它们换成网络图片链接',
      duration: 10_000,
    })
}

function findProblem(title: string, content: string) {
  if (!title.trim()) return t('mediaDelivery.validation.emptyTitle')
  if (title.length > MAX_TITLE_LENGTH)
    return t('mediaDelivery.validation.titleTooLong', { length: title.length })
  if (!content.trim()) return t('mediaDelivery.validation.emptyContent')
  if (content.length > MAX_CONTENT_LENGTH)
    return t('mediaDelivery.validation.contentTooLong', { length: content.length })
}
