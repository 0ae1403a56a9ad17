import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { AppError } from '../../../common/app-error'
import { childPath, KNOWLEDGE_ROOT, type KnowledgePath } from '../../../common/knowledge-path'
import { LIMITS } from '../../../common/limits'
import type { KnowledgeItem } from '../../../common/schemas/knowledge-items'
import type { WebViewRegistry } from '../../../runtime/types'
import { runJob } from '../../base/thread-client'
import type { Broadcast } from '../../base/window-events'
import { HtmlConverter } from '../../browser/html-converter'
import { PageScripts } from '../../browser/page-scripts'
import { AppSettingsRepo } from '../../db/app-settings-repo'
import { BrandRepo } from '../../db/brand-repo'
import { updateIndex } from '../document-indexer'
import { complete, summarize } from '../item-records'
import type { Knowledge } from '../knowledge'
import { ImportQueue } from './import-queue'
import { generateUrlFilename, normalizeUrl, validateUrl } from './page-address'
import type { parseDocument } from './parsers'
import { storeUnderFreeName } from './store-files'
import { UnfinishedImports } from './unfinished-imports'
import { UrlFetchBrowser } from './url-fetch-browser'

/** A small file that keeps its parser busy must not hold up the rest of its batch for long. */
const parseTimeoutMs = (size: number) => 30_000 + (size / LIMITS.MAX_FILE_SIZE) * 5 * 60_000

const DEFAULT_FOLDER = childPath(KNOWLEDGE_ROOT, 'materials')

interface Dependencies {
  db: Database
  knowledge: Pick<Knowledge, 'folderOf' | 'indexer' | 'track'>
  /** The folder of the built threads, page scripts and character maps; `out/main` in the application. */
  programDir: string
  webViews: Pick<WebViewRegistry, 'get'>
  broadcast: Broadcast
}

interface UrlImport {
  brandId: string
  url: string
  targetDirPath?: KnowledgePath
  /** Lets the window cancel the fetch. */
  requestId?: string
}

export type Imports = ReturnType<typeof createImports>

/** Brings local files and web pages into a brand's knowledge base. */
export function createImports({
  db,
  knowledge: { folderOf, indexer, track },
  programDir,
  webViews,
  broadcast,
}: Dependencies) {
  const scripts = new PageScripts(join(programDir, 'browser-scripts'))
  const fetches = new UrlFetchBrowser({ webViews, scripts, broadcast })
  const converter = new HtmlConverter(join(programDir, 'html-thread.js'))
  const cMapsDir = join(programDir, 'cmaps')
  const parse = (filePath: string, size: number) =>
    runJob<typeof parseDocument>(
      join(programDir, 'parse-thread.js'),
      { filePath, cMapsDir },
      { timeoutMs: parseTimeoutMs(size) },
    )

  const brands = new BrandRepo(db)

  /** Returns a function that tells where the folder is by then, or null once it or its brand was deleted. */
  function trackFolder(brandId: string, path: KnowledgePath = DEFAULT_FOLDER) {
    const find = track(brandId, folderOf(brandId).resolveFolder(path))
    return () => ((brands.find(brandId)?.status ?? 'archived') === 'archived' ? null : find())
  }

  return {
    fetches,
    unfinished: new UnfinishedImports(new AppSettingsRepo(() => db), brands, folderOf),

    /** Returns a new queue for one request. Throws when the target lies outside the knowledge folder. */
    queueFor(brandId: string, targetDirPath?: KnowledgePath) {
      const findDirectory = trackFolder(brandId, targetDirPath)
      return new ImportQueue({ folder: folderOf(brandId), findDirectory, indexer, parse })
    },

    /** Saves the main text of a page as a Markdown document. */
    async importUrl({ brandId, url, targetDirPath, requestId }: UrlImport): Promise<KnowledgeItem> {
      const folder = folderOf(brandId)
      const findDirectory = trackFolder(brandId, targetDirPath)
      validateUrl(url)
      const address = normalizeUrl(url)
      const page = await fetches.fetchArticle(address, requestId)
      const content = (await converter.convert(page.html)).markdown.trim()
      if (!content) throw new AppError('internal', '未能从该网页提取到正文内容', { type: 'page_empty' })

      const naming = { base: generateUrlFilename(url), extension: '.md' }
      const path = await storeUnderFreeName(folder, findDirectory, naming, [{ content }])
      await updateIndex(() => indexer.reindexItemByPath(folder, path))
      const title = page.title.trim() || new URL(page.url || address).hostname
      const item = complete(summarize(brandId, path, { item_type: 'url', title }))
      return { ...item, source_url: address, canonical_url: address }
    },
  }
}
