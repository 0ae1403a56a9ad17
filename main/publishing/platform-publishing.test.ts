// Runs the real publishing server as a child process, against the local service's practice content platforms.
import { execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { computeDocId } from '../../common/doc-id'
import { readKnowledgePath } from '../../common/knowledge-path'
import { fetchWithLocalhost } from '../../common/localhost-fetch'
import type { Cookie } from '../../runtime/types'
import type { ServiceOptions } from '../../service'
import type { Fault } from '../../service/http/misbehaviour'
import { startPlatform, startTestService, temporaryFolder } from '../../service/testing'
import { getBrandDir } from '../base/user-data'
import { insertBrand, openTestDatabase } from '../db/testing'
import { createKnowledge } from '../knowledge/knowledge'
import { createPlatformPublishing } from './platform-publishing'
import { PublishMcpClient } from './publish-mcp-client'
import { MCP_SERVER_ENTRY } from './publish-server'
import { createPublishRecords } from './records/publish-records'
import { buildPublishServer, signUpOnPlatform } from './testing'

const ARTICLE = readKnowledgePath('content/a.md')
const PLAIN = 'practice-content'
const REVIEWED = 'practice-review'

const builtApp = temporaryFolder(afterAll)
beforeAll(() => buildPublishServer(builtApp), 120_000)
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

/** The tests that look at processes need the commands and signals of Linux or macOS. */
const testWithProcesses = test.skipIf(process.platform === 'win32')
const childIds = () =>
  execFileSync('ps', ['-ww', '-eo', 'pid,args'], { encoding: 'utf8' })
    .split('\n')
    .filter(line => line.includes(builtApp))
    .map(line => Number.parseInt(line, 10))

const read = async (url: string | URL) => (await fetchWithLocalhost(url)).text()

/** Returns the contents of the uploaded pictures on a page, in their order. */
const picturesOn = async (url: string) =>
  Promise.all(
    Array.from((await read(url)).matchAll(/src="(\/pictures\/.+?)"/g), ([, path]) =>
      read(new URL(path, url)),
    ),
  )

async function setUp(appPath = builtApp, onRequest?: ServiceOptions['onRequest']) {
  const clock = { now: Date.now() }
  const site = await startTestService({ now: () => clock.now, onRequest })
  vi.stubEnv('VELMORA_SERVICE_URL', site.url)
  const userDataDir = temporaryFolder()
  const db = openTestDatabase()
  const brandId = randomUUID()
  insertBrand(db, brandId)
  const records = createPublishRecords({ db, userDataDir, broadcast() {}, async settlePayments() {} })
  const jar: Cookie[] = []
  /** Creates the services anew on the same database, as a restart does. */
  function start() {
    const publishing = createPlatformPublishing({
      db,
      appPath,
      userDataDir,
      partition: { cookies: async url => jar.filter(({ domain }) => domain === new URL(url!).hostname) },
      payments: { follow() {} },
      records: records.service,
      onPlatforms() {},
      onUnfinishedPostsChanged() {},
    })
    onTestFinished(() => publishing.client.stop())
    return publishing
  }
  const { service, client, unfinishedPosts, follow } = start()
  const pathOf = (path: string) => join(getBrandDir(userDataDir, brandId), 'knowledge', path)
  const knowledge = createKnowledge({
    db,
    userDataDir,
    programDir: '',
    broadcast() {},
    onMoved: follow,
    trackSslAnomaly() {},
  })
  return {
    site,
    unfinishedPosts,
    files: knowledge.filesOf(brandId),
    brandId,
    clock,
    service,
    client,
    jar,
    start,
    checkRecords: () => records.checker.checkAll(),
    storedRecords: () => db.prepare('SELECT * FROM geo_article_publishes ORDER BY publisher').all(),
    publish: (platforms: string[], coverImageNames?: string[], publisher = service) =>
      publisher.publishFromKnowledge({ brandId, filePath: ARTICLE, platforms, coverImageNames }),
    pathOf,
    write(path: string, content: string | Uint8Array) {
      const file = pathOf(path)
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, content)
    },
    async logIn(...codes: string[]) {
      for (const { code, loginUrl } of await service.listPlatforms())
        if (codes.includes(code)) jar.push(await signUpOnPlatform(loginUrl, '小禾'))
    },
  }
}

test('a login counts only on the platform that issued it', async () => {
  const { service, logIn, jar } = await setUp()
  expect(await service.checkAuth(PLAIN)).toEqual({ loggedIn: false })
  await logIn(PLAIN)
  jar.push({ ...jar[0], domain: 'reviewed-content.localhost' })
  expect(await service.checkAuth(PLAIN)).toEqual({ loggedIn: true, username: '小禾' })
  expect(await service.checkAuth(REVIEWED)).toEqual({ loggedIn: false })
})

test('posts text, tags, pictures and covers, and follows the review', async () => {
  const { write, logIn, publish, storedRecords, checkRecords, clock } = await setUp()
  const remote = await startPlatform(({ url }, response) =>
    response.setHeader('Content-Type', 'image/gif').end(url === '/huge' ? Buffer.alloc(21 << 20) : 'remote'),
  )
  const docId = computeDocId(ARTICLE)
  // More than the 10 MB that the protocol's transport accepts by default.
  const large = 'x'.repeat(9 * 1024 * 1024)
  write('content/灯 1.png', 'lamp')
  write('materials/large.jpg', large)
  write('content/图.SVG', '<svg/>')
  write('../secret.png', 'secret')
  for (const n of [4, 2, 1, 3]) write(`.publish-images/${docId}/image-${n}.png`, `cover ${n}`)
  write(`.publish-images/${docId}/Thumbs.db`, 'no cover')
  write(
    'content/a.md',
    `---\ntags: [护眼]\n---\n# 台灯怎么选\n\n先看**照度**<script>steal()</script>\n\n![](${encodeURI('灯 1.png')}) <img src="灯 1.png">
![](../materials/large.jpg) ![](${remote}) ![](../../secret.png) ![](${new URL('/huge', remote)}) ![](<灯 1.png>) ![](图.SVG)`,
  )
  await logIn(PLAIN, REVIEWED)

  const [plain, reviewed] = await publish([PLAIN, REVIEWED])
  expect([plain.isInReview, reviewed.isInReview]).toEqual([false, true])
  expect(plain.imageFailures).toHaveLength(2)
  expect(plain.imageFailures).toEqual(
    expect.arrayContaining([
      expect.objectContaining({ source: '../../secret.png' }),
      expect.objectContaining({ message: '图片超过 20MB' }),
    ]),
  )
  const page = await read(plain.publishUrl!)
  expect(page).toMatch(/<h1>台灯怎么选<\/h1>.*<strong>照度<\/strong>.*护眼/s)
  expect(page).not.toContain('steal')
  const inBody = ['lamp', 'lamp', 'large', 'remote', 'lamp', '<svg/>']
  const shown = async (url: string) =>
    (await picturesOn(url)).map(picture => (picture === large ? 'large' : picture))
  expect(await shown(plain.publishUrl!)).toEqual(['cover 1', 'cover 2', 'cover 3', ...inBody])

  await checkRecords()
  expect(storedRecords()).toMatchObject([
    {
      id: plain.publishRecordId,
      publish_url: plain.publishUrl,
      doc_id: docId,
      source: 'direct',
      status: 'published',
    },
    { id: reviewed.publishRecordId, title: '台灯怎么选', status: 'pending_review' },
  ])
  expect(await read(reviewed.previewUrl!)).not.toContain('照度')
  clock.now += 61_000
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 10 * 60_000 })
  await checkRecords()
  expect(storedRecords()[1]).toMatchObject({ status: 'published' })
  expect(await shown(reviewed.publishUrl!)).toEqual(['cover 1', ...inBody])

  const [named] = await publish([PLAIN], ['image-4.png', 'image-/../../../secret.png', 'image-2.png'])
  expect(await shown(named.publishUrl!)).toEqual(['cover 2', 'cover 4', ...inBody])
}, 60_000)

test('each platform gets one result, and only successes are recorded', async () => {
  const { site, write, logIn, publish, storedRecords, service, brandId } = await setUp()
  write('content/a.md', '# 标题\n练习拒稿')
  await logIn(REVIEWED)
  expect(await publish([PLAIN])).toMatchObject([{ success: false, error: { code: 'not_logged_in' } }])
  await logIn(PLAIN)
  await expect(publish([PLAIN, 'nowhere'])).rejects.toThrow('平台 nowhere 未注册')
  expect(await publish([REVIEWED, 'toutiaohao', PLAIN, PLAIN])).toMatchObject([
    {
      platformCode: REVIEWED,
      success: false,
      error: { code: 'article_refused', message: '文章含有不允许的内容「练习拒稿」' },
    },
    {
      platformCode: 'toutiaohao',
      success: false,
      error: { code: 'unsupported', message: '暂不支持发布到今日头条，文章没有发出' },
    },
    { platformCode: PLAIN, success: true },
  ])
  expect(storedRecords()).toMatchObject([{ publisher: PLAIN }])
  const draft = { brandId, filePath: ARTICLE, platforms: [PLAIN], options: { publishDirectly: false } }
  expect(await service.publishFromKnowledge(draft)).toMatchObject([
    { success: false, error: { code: 'unsupported' } },
  ])

  for (const [route, message] of [
    ['GET /api/account', '连接失败（ECONNRESET），文章没有发出，请稍后重试'],
    ['POST /api/articles', '连接失败（ECONNRESET），文章可能已经发出，请先到平台查看'],
  ] as const) {
    site.misbehave(route, { breakOff: true, times: 1 })
    const error = { code: 'network_error', message }
    expect(await publish([PLAIN])).toMatchObject([{ success: false, error }])
  }
  await expect(publish([PLAIN])).rejects.toMatchObject({ code: 'post_unconfirmed' })
  expect(storedRecords()).toHaveLength(1)
})

test('a publication that is cancelled before it is sent can be repeated at once', async () => {
  const { write, logIn, publish, service, brandId, unfinishedPosts } = await setUp()
  write('content/a.md', '# 标题\n正文')
  await logIn(PLAIN)
  const article = { brandId, filePath: ARTICLE, platforms: [PLAIN], signal: AbortSignal.abort() }
  await expect(service.publishFromKnowledge(article)).rejects.toThrow()
  expect(unfinishedPosts.list()).toEqual([])
  expect(await publish([PLAIN])).toMatchObject([{ success: true }])
})

test('an agent posts an article again only after a change', async () => {
  const { write, logIn, publish, service, brandId, pathOf } = await setUp()
  write('content/a.md', '# 标题\n正文')
  await logIn(PLAIN, REVIEWED)
  await publish([PLAIN])
  const publishAsAgent = (...platforms: string[]) =>
    service.publishFromKnowledge({ brandId, filePath: ARTICLE, platforms, onlyIfChanged: true })
  await expect(publishAsAgent(REVIEWED, PLAIN)).rejects.toThrow('《标题》已经发布到练习内容平台，')
  expect(await publishAsAgent(REVIEWED)).toMatchObject([{ success: true }])
  const soon = new Date(Date.now() + 1000)
  utimesSync(pathOf('content/a.md'), soon, soon)
  expect(await publishAsAgent(PLAIN)).toMatchObject([{ success: true }])
})

test('an article in GBK is posted as readable text', async () => {
  const { write, logIn, publish } = await setUp()
  write('content/a.md', Buffer.from('2320b1eacce20ad5fdcec4', 'hex'))
  await logIn(PLAIN)
  const [{ publishUrl }] = await publish([PLAIN])
  expect(await read(publishUrl!)).toMatch(/<h1>标题<\/h1>.*正文/s)
})

testWithProcesses('a hanging server causes timeouts, and its late success is still recorded', async () => {
  const { write, logIn, publish, storedRecords, service, client } = await setUp()
  write('content/a.md', '# 标题\n正文')
  await logIn(PLAIN)
  const [child] = childIds()
  const callTool = client.callTool.bind(client)
  const isSent = new Promise<void>(resolve =>
    vi.spyOn(client, 'callTool').mockImplementation((name, args) => {
      if (name === 'sync_article') resolve(void process.kill(child, 'SIGSTOP'))
      return callTool(name, args)
    }),
  )
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const publication = expect(publish([PLAIN])).rejects.toThrow('投放操作超时（5分钟），文章可能仍会发出')
  await isSent
  const check = expect(service.checkAuth(PLAIN)).rejects.toMatchObject({ code: 'timeout' })
  await vi.advanceTimersByTimeAsync(30_000)
  await check
  await vi.advanceTimersByTimeAsync(270_000)
  await publication

  vi.useRealTimers()
  process.kill(child, 'SIGCONT')
  await expect.poll(storedRecords, { timeout: 20_000 }).toHaveLength(1)
})

test('over lost replies, crashes and restarts, no article is posted twice or forgotten', async () => {
  let fault: Fault = {}
  let expectedPosts = 0
  let mostUnfinished = 0
  const { site, write, logIn, publish, storedRecords, start, service } = await setUp(builtApp, ({ path }) => {
    if (path !== '/api/articles') return
    if (!fault.status) expectedPosts++
    mostUnfinished = Math.max(mostUnfinished, app.unfinishedPosts.list().length)
  })
  write('content/a.md', '# 标题\n正文')
  await logIn(PLAIN)
  const home = (await service.listPlatforms()).find(({ code }) => code === PLAIN)!.loginUrl
  const countPosts = async () => (await read(new URL('/', home))).split('href="/articles/').length - 1
  let seed = 1
  const random = (limit: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % limit
  }

  let app = start()
  let postsKnownToUser = 0
  const send = () => publish([PLAIN], undefined, app.service).catch(() => {})
  async function crash() {
    const posting = send()
    await delay(random(300))
    await app.client.stop()
    await posting
    app = start()
  }
  async function lookAtPlatform() {
    app.unfinishedPosts.forget(app.unfinishedPosts.list().map(post => post.id))
    postsKnownToUser = expectedPosts - storedRecords().length
  }
  const actions = [send, () => Promise.all([send(), send()]), crash, lookAtPlatform]
  const faults = [{ breakOff: true }, { status: 503 }, { delayMs: 100 }, {}]
  for (let step = 0; step < 40; step++) {
    fault = faults[random(faults.length)]
    const end = site.misbehave('POST /api/articles', fault)
    await actions[random(actions.length)]()
    // The platform finishes a post even if nobody waits for the reply.
    await expect.poll(async () => (await countPosts()) === expectedPosts).toBe(true)
    end()
    // No post is sent while the outcome of another one is unknown.
    expect(mostUnfinished).toBeLessThanOrEqual(1)
    const unrecorded = expectedPosts - storedRecords().length - postsKnownToUser
    expect(unrecorded).toBeGreaterThanOrEqual(0)
    expect(unrecorded).toBeLessThanOrEqual(app.unfinishedPosts.list().length)
  }
  expect(storedRecords().length).toBeGreaterThan(0)
  expect(postsKnownToUser).toBeGreaterThan(0)
})

test('a document that is renamed while it is posted is neither posted again nor loses its record', async () => {
  const { site, write, logIn, publish, storedRecords, service, unfinishedPosts, brandId, files } =
    await setUp()
  write('content/a.md', '# 标题\n正文')
  await logIn(PLAIN)
  site.misbehave('POST /api/articles', { delayMs: 1500 })
  const posting = publish([PLAIN])
  await expect.poll(() => unfinishedPosts.list()).toHaveLength(1)

  const filePath = readKnowledgePath('content/b.md')
  await files.renameItem(ARTICLE, 'b', 'b.md')
  await expect(service.publishFromKnowledge({ brandId, filePath, platforms: [PLAIN] })).rejects.toMatchObject(
    { code: 'post_running' },
  )
  const other = readKnowledgePath('content/c.md')
  write('content/c.md', '# 另一篇\n正文')
  await service.publishFromKnowledge({ brandId, filePath: other, platforms: [PLAIN] })
  await posting
  expect(storedRecords().map(({ doc_path, doc_id }: any) => [doc_path, doc_id])).toEqual([
    ['content/b.md', computeDocId(filePath)],
    ['content/c.md', computeDocId(other)],
  ])
  expect(unfinishedPosts.list()).toEqual([])
})

test('records and covers follow a document when its folder is renamed or merged', async () => {
  const { logIn, service, write, pathOf, storedRecords, files, brandId } = await setUp()
  const [folder, newFolder, filePath, newPath] = ['旧', '新', '旧/a.md', '新/a.md'].map(readKnowledgePath)
  await files.create({ file_path: filePath, item_type: 'file', title: 'a' }, '# 标题\n正文')
  await logIn(PLAIN)
  await service.publishFromKnowledge({ brandId, filePath, platforms: [PLAIN] })
  write(`.publish-images/${computeDocId(filePath)}/image-1.png`, 'cover')
  // Covers of an earlier document with the new name.
  write(`.publish-images/${computeDocId(newPath)}/image-2.png`, 'old cover')

  await files.renameDirectory(folder, newFolder)
  expect(storedRecords()).toMatchObject([{ doc_id: computeDocId(newPath) }])
  expect(readdirSync(pathOf(`.publish-images/${computeDocId(newPath)}`))).toEqual(['image-1.png'])

  write('归档/新/b.md', '')
  await files.moveDirectory(newFolder, readKnowledgePath('归档'))
  const docId = computeDocId(readKnowledgePath('归档/新/a.md'))
  expect(storedRecords()).toMatchObject([{ doc_id: docId }])
  expect(readdirSync(pathOf(`.publish-images/${docId}`))).toEqual(['image-1.png'])
})

test('a document gets no covers of another one that had its name', async () => {
  const { write, pathOf, files } = await setUp()
  const [a, b, folder] = ['a.md', 'x/a.md', 'x'].map(readKnowledgePath)
  const coversLeft = () => readdirSync(pathOf('.publish-images'))
  const addCover = () => write(`.publish-images/${computeDocId(b)}/image-1.png`, 'cover')
  for (const remove of [
    () => files.moveItem(a, folder, 'overwrite'),
    () => files.delete(b),
    () => files.deleteDirectory(folder),
  ]) {
    for (const file_path of [a, b])
      await files.create({ file_path, item_type: 'text', title: '' }, '').catch(() => {})
    addCover()
    await remove()
    expect(coversLeft()).toEqual([])
  }
})

testWithProcesses(
  'calls share one child, which is started again after it dies, and ends with stop or when it is not used',
  async () => {
    const { service, client, site } = await setUp()
    await Promise.all([service.listPlatforms(), service.listPlatforms()])
    expect(childIds()).toHaveLength(1)

    process.kill(childIds()[0], 'SIGKILL')
    await expect(service.listPlatforms()).rejects.toMatchObject({ code: 'service_unavailable' })
    expect(await service.listPlatforms()).toContainEqual(
      expect.objectContaining({ code: PLAIN, supported: true }),
    )
    await client.stop()
    expect(childIds()).toEqual([])

    const briefClient = new PublishMcpClient(join(builtApp, MCP_SERVER_ENTRY), 100)
    site.misbehave('GET /api/account', { delayMs: 500 })
    const [login] = await Promise.all([
      briefClient.callTool('check_auth', { platformCode: PLAIN, cookies: [] }),
      briefClient.callTool('list_platforms', {}),
    ])
    expect(login).toEqual({ loggedIn: false })
    await expect.poll(childIds).toEqual([])

    vi.stubEnv('VELMORA_SERVICE_URL', 'https://service.example')
    expect((await service.listPlatforms()).filter(({ supported }) => supported)).toEqual([])
  },
)

test('a missing entry script is reported', async () => {
  const { service } = await setUp(temporaryFolder())
  await expect(service.listPlatforms()).rejects.toThrow('投放子进程入口文件不存在: ')
})
