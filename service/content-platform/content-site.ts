import { join } from 'node:path'
import { z } from 'zod'
import type { PracticeContentPlatform } from '../../common/practice-content-platforms'
import { type Call, formBody, jsonBody, ok, type Routes, ServiceError } from '../http/call'
import { asset, errorPage, redirect, sharedAssets } from '../pages/page'
import style from './content.css?raw'
import { contentPages, REFUSED_WORDS } from './content-pages'
import { type ContentStore, openContentStore } from './content-store'
import editorScript from './editor.ts?page-script'

const REVIEW_MS = 60_000
const MAX_TITLE_LENGTH = 200
const MAX_CONTENT_LENGTH = 500_000
const MAX_PICTURE_BYTES = 64 * 1024 * 1024

const draftSchema = z.object({
  title: z.string().trim(),
  content: z.string(),
  tags: z.array(z.string()),
  covers: z.array(z.string().startsWith('/pictures/')),
})

/** A practice content platform with its own accounts, an editor and public article pages. */
export function createContentSite(platform: PracticeContentPlatform, dataFolder: string, now: () => number) {
  let opened: ContentStore | undefined
  // Opened on the first visit, since most starts of the service never need it.
  const store = () => (opened ??= openContentStore(join(dataFolder, 'content-platforms', platform.code), now))
  const pages = contentPages(platform, now)
  const reader = (call: Call) => store().sessions.account(call)

  function requireAuthor(call: Call) {
    const account = reader(call)
    if (!account) throw new ServiceError(401, 'not_logged_in', `请先登录${platform.name}`)
    return account
  }

  function findPost({ params }: Call) {
    const post = store().posts.get(params.id)
    if (!post) throw new ServiceError(404, 'not_found', '没有这篇文章')
    return { ...post, author: store().accounts.get(post.authorId)?.name }
  }

  const credentialRoutes = (path: string, action: 'signIn' | 'create'): Routes => ({
    [`GET ${path}`]: call => {
      if (reader(call)) return redirect('/')
      // A first visitor would otherwise try their Sorvent account here.
      if (action === 'signIn' && !store().accounts.exist()) return redirect('/signup')
      return pages.credentials(action === 'create')
    },
    [`POST ${path}`]: async call => {
      const form = formBody(call)
      const name = form.get('name') ?? ''
      try {
        const { id } = await store().accounts[action](name, form.get('password') ?? '')
        return redirect('/', { 'Set-Cookie': store().sessions.start(id) })
      } catch (error) {
        if (error instanceof ServiceError) return pages.credentials(action === 'create', name, error)
        throw error
      }
    },
  })

  const routes: Routes = {
    ...sharedAssets,
    'GET /content.css': asset('text/css', style),
    'GET /editor.js': asset('text/javascript', editorScript),
    ...credentialRoutes('/login', 'signIn'),
    ...credentialRoutes('/signup', 'create'),
    'POST /logout': call => redirect('/login', { 'Set-Cookie': store().sessions.end(call) }),

    'GET /': call => pages.home(reader(call), store().posts.listFor(reader(call)?.id)),
    'GET /write': call => (reader(call) ? pages.editor(reader(call)) : redirect('/login')),
    'GET /articles/:id': call => {
      const post = findPost(call)
      return post.visibleAt > now() ? pages.underReview(reader(call)) : pages.article(reader(call), post)
    },
    'GET /articles/:id/preview': call => {
      const post = findPost(call)
      return reader(call)?.id === post.authorId
        ? pages.article(reader(call), post)
        : redirect(`/articles/${post.id}`)
    },
    'GET /pictures/:name': async ({ params }) => {
      const { type, bytes } = await store().pictures.get(params.name)
      // An SVG file that is opened by itself could otherwise run scripts.
      return {
        status: 200,
        headers: { 'Content-Type': type, 'Content-Security-Policy': 'sandbox' },
        body: bytes,
      }
    },

    'GET /api/account': call => ok({ name: requireAuthor(call).name }),
    'POST /api/pictures': async call => {
      requireAuthor(call)
      return ok({ url: `/pictures/${await store().pictures.add(call.headers['content-type'], call.body)}` })
    },
    'POST /api/articles': call => {
      const author = requireAuthor(call)
      const draft = jsonBody(call, draftSchema)
      const refusal = findRefusal(draft, platform)
      if (refusal) throw new ServiceError(422, 'article_refused', refusal)
      const id = store().posts.add(author.id, draft, platform.needsReview ? REVIEW_MS : 0)
      const url = `/articles/${id}`
      return ok({ id, url, previewUrl: platform.needsReview ? `${url}/preview` : undefined })
    },
  }

  return {
    host: platform.host,
    routes,
    bodyLimits: { 'POST /api/pictures': MAX_PICTURE_BYTES },
    errorPage,
    close: () => opened?.close(),
  }
}

function findRefusal(
  { title, content, covers }: z.infer<typeof draftSchema>,
  { needsReview, maxCovers }: PracticeContentPlatform,
) {
  if (!title || title.length > MAX_TITLE_LENGTH) return `标题需要 1 到 ${MAX_TITLE_LENGTH} 个字符`
  if (!content.trim()) return '正文不能为空'
  if (content.length > MAX_CONTENT_LENGTH) return `正文不能超过 ${MAX_CONTENT_LENGTH} 个字符`
  if (covers.length > maxCovers) return `最多只能有 ${maxCovers} 张封面`
  if (needsReview && (title + content).includes(REFUSED_WORDS))
    return `文章含有不允许的内容「${REFUSED_WORDS}」`
}
