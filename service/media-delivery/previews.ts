import { randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { createPreviewSchema } from '../../common/schemas/media-delivery'
import type { Authenticate } from '../accounts/api'
import { jsonBody, ok, type Routes, ServiceError } from '../http/call'
import { articleToHtml } from '../pages/article-html'
import { Html, html } from '../pages/html'
import { logoImage, page } from '../pages/page'

const PREVIEWS_PATH = '/media-delivery/previews'
const KEPT_MS = 7 * 86_400_000

/** Sanitised articles that anybody with the link can read for a week. */
export class Previews {
  constructor(
    private readonly db: Database,
    private readonly now: () => number,
  ) {
    db.exec(`
      CREATE TABLE IF NOT EXISTS media_previews (
        id TEXT PRIMARY KEY,
        account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
        title TEXT NOT NULL,
        html TEXT NOT NULL,
        created_at INTEGER NOT NULL
      )
    `)
  }

  /** Returns the path of the new preview's page. */
  async create(accountId: string, title: string, markdown: string) {
    const id = randomUUID()
    const { text } = await articleToHtml(markdown)
    this.db.prepare('DELETE FROM media_previews WHERE created_at < ?').run(this.now() - KEPT_MS)
    this.db
      .prepare('INSERT INTO media_previews VALUES (?, ?, ?, ?, ?)')
      .run(id, accountId, title, text, this.now())
    return `${PREVIEWS_PATH}/${id}`
  }

  get(id: string) {
    const preview = this.db
      .prepare<[string, number], { title: string; html: string }>(
        'SELECT title, html FROM media_previews WHERE id = ? AND created_at >= ?',
      )
      .get(id, this.now() - KEPT_MS)
    if (!preview) throw new ServiceError(404, 'not_found', '这篇文章的预览不存在或已过期')
    return preview
  }

  /** Returns the sanitised article of an order, which names it either by a preview's address or as Markdown. */
  async htmlOf(content: string) {
    const id = new RegExp(`^https?://[^/\\s]+${PREVIEWS_PATH}/([\\w-]+)$`).exec(content)?.[1]
    return id ? this.get(id).html : (await articleToHtml(content)).text
  }
}

export const previewRoutes = (authenticate: Authenticate, previews: Previews): Routes => ({
  'POST /api/v1/media-delivery/previews': authenticate(async (call, { account }) => {
    const { title, content } = jsonBody(call, createPreviewSchema)
    return ok({ preview_url: await previews.create(account.id, title, content) })
  }),
  [`GET ${PREVIEWS_PATH}/:id`]: ({ params }) => {
    const preview = previews.get(params.id)
    return page({
      title: `${preview.title} · 文章预览`,
      policy: { 'script-src': "'none'", 'img-src': "'self' data: https: http:" },
      body: html`<header class="top">${logoImage}<span class="name">文章预览</span></header>
<main class="sheet"><article class="document"><h1>${preview.title}</h1>${new Html(preview.html)}</article></main>`,
    })
  },
})
