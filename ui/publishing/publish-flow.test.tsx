// @vitest-environment jsdom

import { QueryClientProvider } from '@tanstack/react-query'
import { act, fireEvent, renderHook, screen, within } from '@testing-library/react'
import { type Action, toast } from 'sonner'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import { computeDocId } from '../../common/doc-id'
import { readKnowledgePath } from '../../common/knowledge-path'
import type { UnfinishedPost } from '../../common/platform-publish'
import { after, brandId, changeFilter, elapse, fakeMain, show } from '../insights/testing'
import { createQueryClient } from '../requests/query-client'
import { findDeadButtons } from '../testing-dead-buttons'
import { readScreen } from '../testing-screen'
import { useWorkspaceStore } from '../workspace-store'
import type { CheckoutPayload } from './media/checkout-payload'

/**
 * These modules are loaded with `await import`, so they are evaluated only after all the static
 * imports above, the testing helpers included. Anything the helpers set up while loading is
 * therefore in place when the publishing code first runs.
 */
const { prepareArticle } = await import('./prepare-article')
const { PublishFlow } = await import('./publish-flow')
const { PublishFlowCoordinator } = await import('./publish-flow-coordinator')
const { tellOfLostOutcomes, UnfinishedPostsGuard } = await import('./accounts/unfinished-posts-guard')
const { openPublishFlow } = await import('./publish-flow-store')
const { usePublishFlow } = await import('./use-publish-flow')

/**
 * The file name contains a literal `%25`. Code that decoded the path once too often, or forgot to
 * encode it, would turn it into another name, and the expected titles and paths below would no
 * longer match.
 */
const knowledgeFile = { brandId, filePath: readKnowledgePath('content/100%25.md') }

// `spyOn` hands back the existing spy when a method is already spied on, so `mockClear` is needed
// to drop the calls of the previous test; the "exactly once" assertions count from here. Clearing
// `localStorage` brings back platforms that an earlier test has hidden.
beforeEach(() => {
  localStorage.clear()
  vi.spyOn(toast, 'success').mockClear()
  vi.spyOn(toast, 'warning').mockClear()
  vi.spyOn(toast, 'info').mockClear()
})

describe('the paid branch', () => {
  // In the second case the body is 2 × 100,000 = 200,000 characters, which is still accepted. It
  // has no heading, so the title comes from the file name without `.md`.
  test.each([
    ['# 台灯怎么选\n正文', '台灯怎么选', '正文'],
    ['正文'.repeat(100_000), '100%25', '正文'.repeat(100_000)],
  ])(
    'reads the file after saving and finds its title (%#)',
    async (content, articleTitle, articleContent) => {
      // The old draft stays on disk until the flush has run. `await content` delays the write by a
      // microtask, so reading without waiting for `onFlushSave` would still find the old draft.
      let onDisk = '旧稿'
      fakeMain.handle({ 'localfiles:readText': () => onDisk })
      const article = await prepareArticle({
        knowledgeFile,
        onFlushSave: async () => (onDisk = await content),
      })
      expect(article).toMatchObject({ articleTitle, articleContent })
      // The percent sign of the file name is itself encoded for the read: `100%25.md` becomes
      // `100%2525.md`.
      expect(fakeMain.calls('localfiles:readText')).toEqual([
        { path: `/brands/${brandId}/knowledge/content/100%2525.md` },
      ])
    },
  )

  // Lengths are counted in UTF-16 units: 100 emoji of two units each plus one letter give a title
  // of 201. In the last case 26 characters stand before the picture data and one after it, so 26 +
  // 200,000 + 1 = 200,027. A body of nothing but white space counts as empty.
  test.each<[content: string, warning: string, remedy?: string]>([
    [`# ${'😀'.repeat(100)}a\n正文`, '当前 201 字'],
    ['# 标题\n \n', '文章正文不能为空'],
    ['a'.repeat(200_001), '当前 200001 字'],
    [`![](data:image/png;base64,${'a'.repeat(200_000)})`, '当前 200027 字', '网络图片链接'],
  ])('refuses an article outside the limits (%#)', async (content, warning, remedy) => {
    fakeMain.handle({ 'localfiles:readText': () => content })
    expect(await prepareArticle({ knowledgeFile })).toBeUndefined()
    // Without a `remedy` the expected description is undefined, so the first three cases also fail
    // if a description turns up. Only the embedded picture gets advice on how to shorten the
    // article.
    expect(toast.warning).toHaveBeenCalledExactlyOnceWith(expect.stringContaining(warning), {
      description: remedy && expect.stringContaining(remedy),
    })
  })

  test.each([
    [undefined, '未选中发布文档'],
    [{ ...knowledgeFile, brandId: '' }, '文档信息无效'],
    [knowledgeFile, '读取文章内容失败，请检查文件是否存在'],
  ])('says why there is no article (%#)', async (file, reason) => {
    // Reading fails in all three cases. The first two reasons can therefore appear alone only if
    // the file reference is checked before anything is read.
    fakeMain.handle({ 'localfiles:readText': () => Promise.reject(new AppError('not_found', '')) })
    expect(await prepareArticle({ knowledgeFile: file })).toBeUndefined()
    expect(toast.error).toHaveBeenCalledExactlyOnceWith(reason)
  })

  test('warns that local pictures do not reach the media', async () => {
    // `a.png` and the `c.jpg` of the HTML tag are local, while the `https` picture is not counted,
    // which makes 2. The article is still returned, since this is a warning and not a refusal.
    const content = '![](a.png) ![](https://a.example/b.png) <img src="c.jpg">'
    fakeMain.handle({ 'localfiles:readText': () => content })
    expect(await prepareArticle({ knowledgeFile })).toBeDefined()
    expect(toast.warning).toHaveBeenCalledExactlyOnceWith(
      '文章里的 2 张本地图片不会随文发布',
      expect.anything(),
    )
  })

  test('carries new prices back to the workbench, and renews it after a payment', async () => {
    fakeMain.handle({ 'localfiles:readText': () => '正文' })
    const client = createQueryClient()
    const { result } = renderHook(() => usePublishFlow({ open: true, knowledgeFile, onClose() {} }), {
      wrapper: props => <QueryClientProvider client={client} {...props} />,
    })
    // Only the two item fields this test depends on are filled in; the cast covers the rest of the
    // payload.
    const priced = (price: string) => ({ items: [{ code: 'm1', price }] }) as CheckoutPayload
    act(() => result.current.modeSelect.onSelectThirdPartyPublish())
    // The article is read and checked after the choice. `workbench` is set only once that has
    // finished, so the next line would fail without this wait.
    await elapse()
    act(() => result.current.workbench!.onProceedToCheckout(priced('1.00')))
    act(() => result.current.checkout!.onBackToSelection(priced('2.00')))
    // Going back turns the checkout's items into a map from code to price, here `m1` to `2.00`.
    // The generation stays 0, so `PublishFlow` keeps the same key and the user's selection in the
    // workbench survives.
    expect(result.current).toMatchObject({
      checkout: undefined,
      workbench: { priceUpdates: { m1: '2.00' } },
      workbenchGeneration: 0,
    })

    act(() => result.current.workbench!.onProceedToCheckout(priced('2.00')))
    act(() => result.current.checkout!.onPaymentSuccess())
    // A payment raises the generation from 0 to 1, which remounts the workbench behind the
    // checkout. The checkout itself has to stay open.
    expect(result.current).toMatchObject({ checkout: { open: true }, workbenchGeneration: 1 })
  })
})

test('says on the mode card that the platforms it names cannot be posted to', async () => {
  await show(<PublishFlow open onClose={() => {}} knowledgeFile={knowledgeFile} />)
  // Both variants of the notice for this mode contain these words, so the assertion does not
  // depend on the service address the test page is given.
  expect(screen.getByRole('button', { name: /自有账号发布/ }).textContent).toContain('还不能发布到今日头条')
})

test('while the article is being read, no other mode can be chosen', async () => {
  // The read takes a second, which keeps the flow in its preparing state while the three clicks
  // below arrive.
  fakeMain.handle({ 'localfiles:readText': () => after(1000, '正文') })
  await show(<PublishFlow open onClose={() => {}} knowledgeFile={knowledgeFile} />)
  // The repeated third-party click must not start a second read, and the click on the other card
  // must not open its dialog. The cards are only `aria-disabled`, so the click events do reach
  // them.
  for (const mode of [/第三方媒体/, /第三方媒体/, /自有账号发布/]) {
    fireEvent.click(screen.getByRole('button', { name: mode }))
    await elapse()
  }
  expect(fakeMain.calls('localfiles:readText')).toHaveLength(1)
  screen.getByText('选择发布方式')
})

test('the flow waits while the user works in the browser or in another brand, until the window event closes it', async () => {
  const { rerender } = await show(<PublishFlowCoordinator brandId={brandId} />)
  const isShown = () => !!screen.queryByText('选择发布方式')
  await act(async () => openPublishFlow({ knowledgeFile }))
  await vi.waitFor(() => expect(isShown()).toBe(true))
  // The flow is hidden only when both conditions meet: the browser tab is active and the browser
  // is awaiting takeover or taken over. A locked browser does not hide it, even on the browser
  // tab.
  for (const [browserState, activeTab, expected] of [
    ['awaiting_takeover', 'knowledge', true],
    ['awaiting_takeover', 'browser', false],
    ['taken_over', 'knowledge', true],
    ['taken_over', 'browser', false],
    ['locked', 'browser', true],
  ] as const) {
    await changeFilter({ browserState, activeTab })
    // Comparing the whole triple instead of the flag alone makes a failure show which row it
    // belongs to.
    expect([browserState, activeTab, isShown()]).toEqual([browserState, activeTab, expected])
  }
  // The last row asked for the browser tab with a locked browser. The flow is shown again there,
  // and the workspace has ended up on the knowledge tab.
  expect(useWorkspaceStore.getState().activeTab).toBe('knowledge')
  // Another brand hides the flow without ending it: the same flow is back as soon as the
  // coordinator gets the first brand again.
  rerender(<PublishFlowCoordinator brandId="other" />)
  await elapse()
  expect(isShown()).toBe(false)
  rerender(<PublishFlowCoordinator brandId={brandId} />)
  await elapse()
  expect(isShown()).toBe(true)
  // `void` keeps the boolean result of `dispatchEvent` from becoming the return value of the `act`
  // callback.
  act(() => void window.dispatchEvent(new Event('close-publish-flow')))
  await elapse()
  expect(isShown()).toBe(false)
})

test('a lost outcome is told once, with the way to the platform, and closing during a post asks first', async () => {
  const post = { brandId, filePath: knowledgeFile.filePath, loginUrl: 'https://a.example/' }
  // Post 1 is no longer running and has no known outcome, so it gets the notice. Posts 2 and 3 are
  // still running and share a title, so the question on closing has to combine their platforms.
  const posts: UnfinishedPost[] = [
    { ...post, id: '1', title: '台灯', platformCode: 'a', platformName: '平台a', isRunning: false },
    { ...post, id: '2', title: '落地灯', platformCode: 'a', platformName: '平台a', isRunning: true },
    { ...post, id: '3', title: '落地灯', platformCode: 'b', platformName: '平台b', isRunning: true },
  ]
  fakeMain.handle({
    'platformPublish:listUnfinished': () => posts,
    'platformPublish:forgetUnfinished': () => {},
    'browser:openWindow': () => ({ windowId: 1 }),
    'window:acceptCloseRequest': () => {},
    'window:cancelClose': () => {},
  })
  tellOfLostOutcomes()
  await show(<UnfinishedPostsGuard />)
  // Only post 1 is announced. The infinite duration keeps the notice from disappearing before the
  // user has decided what to do.
  expect(toast.warning).toHaveBeenCalledExactlyOnceWith(
    '《台灯》可能已经发布到平台a',
    expect.objectContaining({ duration: Infinity }),
  )
  const { action, cancel } = vi.mocked(toast.warning).mock.lastCall![1] as Record<string, Action>
  // The event has to be cancelable, because `preventDefault` has no effect on other events. sonner
  // closes a toast after its action is clicked unless the default is prevented.
  const click = new Event('click', { cancelable: true })
  action.onClick(click as never)
  // The notice stays until the user has read it.
  expect([action.label, cancel.label, click.defaultPrevented]).toEqual(['去平台查看', '知道了', true])
  expect(fakeMain.calls('browser:openWindow')).toEqual([{ url: post.loginUrl, title: '平台a' }])
  cancel.onClick(new Event('click') as never)
  // Looking at the platform does not forget the post; only the acknowledgement does. Both buttons
  // have been clicked by now, and there is a single call with the id of post 1.
  expect(fakeMain.calls('platformPublish:forgetUnfinished')).toEqual([{ ids: ['1'] }])

  const requestClose = async () => {
    act(() => fakeMain.send('window:close-request', undefined))
    await elapse()
  }
  await requestClose()
  // The shared title appears once, followed by both platforms. Post 1 is left out because leaving
  // now cannot cost its outcome anything more.
  expect(readScreen()).toEqual([
    '文章正在发布',
    '《落地灯》正在发布到平台a、平台b。现在退出就收不到结果，文章可能已经发出却没有记录。',
    '[继续等待] [仍然退出]',
  ])
  fireEvent.click(screen.getByText('继续等待'))
  await elapse()
  expect(fakeMain.calls('window:cancelClose')).toHaveLength(1)
  // Once the main process reports that no post is unfinished, the next close request must no
  // longer bring up the question.
  act(() => fakeMain.send('platformPublish:unfinishedChanged', []))
  await elapse()
  await requestClose()
  expect(screen.queryByRole('dialog')).toBeNull()
})

describe('the own-account dialog', () => {
  // The handler in `openDialog` reads this variable when it is called, so a test can assign its
  // posts before opening the dialog.
  let unfinishedPosts: UnfinishedPost[] = []
  const [onClose, onFlushSave] = [vi.fn(), vi.fn(async () => {})]
  beforeEach(() => {
    unfinishedPosts = []
    onClose.mockClear()
    onFlushSave.mockClear()
  })

  // Confirmation, cover view and picture editor open on top of the publish dialog and come later
  // in the document, so the last dialog is the topmost one.
  const latestDialog = () => screen.getAllByRole('dialog').at(-1)!
  // Despite the `!`, the result is null when a platform has no card; one test checks exactly that.
  const card = (code: string) => document.querySelector<HTMLElement>(`[data-platform=${code}]`)!
  // Time runs on twice after the click, so that requests started by the first round of answers can
  // settle too. `area` narrows the search where several cards have a button of the same name.
  const press = async (name: string, area: Pick<typeof screen, 'getByRole'> = screen) => {
    fireEvent.click(area.getByRole('button', { name }))
    await elapse()
    await elapse()
  }

  // `logins` and `counts` are read at each request and not copied. A test changes what the next
  // check finds by mutating the objects it passed in. `checkLoginOfA` takes over the answers for
  // platform a alone.
  async function openDialog(
    logins: Record<string, string | undefined>,
    counts: Record<string, number> = {},
    checkLoginOfA?: () => Promise<{ loggedIn: boolean; username: string }>,
  ) {
    // Counts are given only for the id computed from this document's path, so asking for another
    // document yields 0. The folder lists its files out of order and with a text file among them;
    // the dialog must show just the two pictures, sorted by name.
    fakeMain.handle({
      'platformPublish:listUnfinished': () => unfinishedPosts,
      'platformPublish:forgetUnfinished': () => {},
      'platformPublish:listPlatforms': () =>
        ['a', 'b', 'c'].map(code => ({
          code,
          name: `平台${code}`,
          loginUrl: `https://${code}.example`,
          supported: code !== 'c',
        })),
      'platformPublish:checkAuth': ({ platformCode }) =>
        (platformCode === 'a' && checkLoginOfA?.()) || {
          loggedIn: !!logins[platformCode],
          username: logins[platformCode],
        },
      'article-publishes:countByPublisherAndDoc': ({ publisher, docId }) =>
        (docId === computeDocId(knowledgeFile.filePath) && counts[publisher]) || 0,
      'article-publishes:checkPendingReview': () => ({
        checked: 0,
        updated: 0,
        errors: 0,
        skipped: 0,
        retired: 0,
      }),
      'fs:listDirChildren': () =>
        ['image-2.png', 'notes.txt', 'image-1.png'].map(name => ({ name, kind: 'file', relPath: name })),
      'localfiles:readBinary': () => ({ dataUrl: 'data:image/png;base64,', mime: 'image/png' }),
      'browser:openWindow': () => ({ windowId: 7 }),
      'browser:closeWindow': () => {},
    })
    await show(<PublishFlow open onClose={onClose} onFlushSave={onFlushSave} knowledgeFile={knowledgeFile} />)
    fireEvent.click(screen.getByText('自有账号发布'))
    await elapse()
    await elapse()
  }

  test('a burst of cookie changes leads to one check, which closes the login window', async () => {
    const logins: Record<string, string> = {}
    await openDialog(logins)
    // Platform c is listed as unsupported and therefore gets no card.
    expect(card('c')).toBeNull()
    expect(fakeMain.calls('article-publishes:checkPendingReview')).toHaveLength(1)
    await press('前往登录', within(card('a')))

    logins.a = '小禾'
    // The changes come 200 ms apart, and the last one is followed by 200 + 500 = 700 ms of quiet.
    // The list of checks then holds a and b from opening and one more a, not five.
    for (let i = 0; i < 5; i++) {
      fakeMain.send('browser:authChanged', { platform: 'a', domain: 'a.example', removed: false })
      await elapse(200)
    }
    await elapse(500)
    expect(fakeMain.calls('platformPublish:checkAuth').map(call => call.platformCode)).toEqual([
      'a',
      'b',
      'a',
    ])
    expect(card('a').textContent).toContain('小禾')

    // A later change for a platform already known to be logged in must neither close the window
    // again nor repeat the success message.
    fakeMain.send('browser:authChanged', { platform: 'a', domain: 'a.example', removed: false })
    await elapse(1000)
    expect(fakeMain.calls('browser:closeWindow')).toEqual([{ windowId: 7 }])
    expect(toast.success).toHaveBeenCalledExactlyOnceWith('平台a 登录成功')
  })

  test('the latest check of a login counts, whichever ends last', async () => {
    // The check on opening takes 9 seconds, the one after the first change 5, and the third
    // answers at once. Only the third reports a login, so the slower answers arrive later and
    // would log the user out again if they were applied.
    const delays = [9000, 5000, 0]
    await openDialog({}, {}, () => {
      const delayMs = delays.shift()!
      return after(delayMs, { loggedIn: !delayMs, username: '小禾' })
    })
    for (let i = 0; i < 2; i++) {
      fakeMain.send('browser:authChanged', { platform: 'a', domain: 'a.example', removed: false })
      await elapse(1000)
    }
    await elapse(10_000)
    expect(readScreen(card('a'))).toEqual(['平台a [小禾] [发布记录 (0)] [发布]'])
  })

  test('it opens with the latest edits in the file, and closing it leads back to the other ways', async () => {
    await openDialog({})
    // The flush happens on opening, so what is posted from the file includes edits the editor had
    // not yet saved.
    expect(onFlushSave).toHaveBeenCalledOnce()
    await press('关闭')
    screen.getByText('选择发布方式')
    // The first close leaves only the own-account dialog; `onClose` of the whole flow belongs to
    // the second one.
    expect(onClose).not.toHaveBeenCalled()
    await press('关闭')
    expect(onClose).toHaveBeenCalledOnce()
  })

  test('a double click opens one login window', async () => {
    await openDialog({})
    const login = within(card('a')).getByRole('button', { name: '前往登录' })
    // `detail` is the click count a browser reports, 1 and then 2 for a double click. No time
    // passes between the two, so the second arrives before the window request has been answered.
    for (const detail of [1, 2]) fireEvent.click(login, { detail })
    await elapse()
    expect(fakeMain.calls('browser:openWindow')).toEqual([
      { url: 'https://a.example', title: '平台a - 登录' },
    ])
  })

  test('a post goes on when its dialog closes, and one whose outcome was lost is repeated only knowingly', async () => {
    const post = { brandId, filePath: knowledgeFile.filePath, title: '台灯', loginUrl: 'https://a.example' }
    const [running, lost] = ['a', 'b'].map(code => ({
      ...post,
      id: code,
      platformCode: code,
      platformName: `平台${code}`,
      isRunning: code === 'a',
    }))
    // Only the first post belongs to this document and brand. The second shares the brand but not
    // the file, and the third shares the file but not the brand.
    unfinishedPosts = [
      running,
      { ...lost, filePath: readKnowledgePath('another document.md') },
      { ...lost, brandId: 'another brand', isRunning: true },
    ]
    await openDialog({ a: '甲', b: '乙' })
    expect(within(card('a')).queryByRole('button', { name: '发布' })).toBeNull()
    expect(within(card('b')).getByRole('button', { name: '发布' })).toHaveProperty('disabled', true)

    // Now nothing is running, and the lost post is one of this very document. Platform a can be
    // posted to again, while platform b has to warn of a possible duplicate.
    act(() => fakeMain.send('platformPublish:unfinishedChanged', [lost]))
    await elapse()
    within(card('a')).getByRole('button', { name: '发布' })
    fakeMain.handle({
      'platformPublish:publish': () => [{ platformCode: 'b', success: true, isInReview: true }],
    })
    await press('发布', within(card('b')))
    expect(screen.getByRole('alert').textContent).toContain('平台b可能已经有这篇文章')
    await press('确认并发布')
    // Confirming despite the warning forgets the lost post by its id and sends the article once.
    expect(fakeMain.calls('platformPublish:forgetUnfinished')).toEqual([{ ids: ['b'] }])
    expect(fakeMain.calls('platformPublish:publish')).toHaveLength(1)
    // A post that awaits the platform's approval is successful but not public yet, so it is
    // reported as information and not as a success.
    expect(toast.info).toHaveBeenCalledExactlyOnceWith('文章已提交，平台审核通过后才会公开', {
      description: '平台b',
    })
    expect(toast.success).not.toHaveBeenCalled()
  })

  test('a batch with one refusal reports both outcomes and shows the new counts and logins', async () => {
    const counts = { a: 0, b: 0 }
    const logins: Record<string, string | undefined> = { a: '甲', b: '乙' }
    await openDialog(logins, counts)
    // The answer takes a second, leaving time to look at the progress display. Platform a succeeds
    // with one picture missing and platform b refuses, so one reply has to produce three kinds of
    // message.
    fakeMain.handle({
      'platformPublish:publish': () =>
        after(1000, [
          { platformCode: 'a', success: true, imageFailures: [{ source: 'a.png', message: '太大' }] },
          { platformCode: 'b', success: false, error: { code: 'not_logged_in', message: '尚未登录' } },
        ]),
    })
    for (const name of ['批量发布', '发布到 2 个平台']) await press(name)
    expect(readScreen(latestDialog())).toEqual([
      '发布确认',
      '文章即将批量发布至 2 个平台：',
      '文章标题： 100%25 目标文件： 100%25 目标平台： 平台a（账号：甲） 平台b（账号：乙）',
      '[暂不发布] [确认并发布]',
    ])
    await press('确认并发布')
    // `percent` is a fraction: 0.426 is shown as 43%.
    act(() =>
      fakeMain.send('platformPublish:progress', { platformCode: 'a', stage: 'image_upload', percent: 0.426 }),
    )
    // While posting, the dialog can be neither closed nor changed. The covers have lost their
    // delete buttons, and the checkboxes are disabled but stay checked.
    expect(readScreen().slice(2)).toEqual([
      '[配置平台] [关闭 disabled]',
      '封面图片',
      '[封面图说明] [封面 1] 1 [封面 2] 2 [上传封面 disabled]',
      '支持JPG/PNG格式，最多3张，每张不超过5MB，尺寸不低于450×300',
      '[平台a checked disabled] 平台a [甲] 上传图片 43%',
      '[平台b checked disabled] 平台b [乙]',
      '[暂不发布 disabled] [发布中... disabled busy]',
    ])

    // These changes happen while the reply is still pending. The cards must pick up the new count
    // and the lost login without the dialog being opened again.
    counts.a = 1
    delete logins.b
    act(() => fakeMain.send('article-publishes:changed', { brandId }))
    await elapse(1000)
    // The batch is one request for both platforms. The covers go along as bare file names in
    // display order, not in the order the folder listed them.
    expect(fakeMain.calls('platformPublish:publish')).toEqual([
      {
        brandId,
        filePath: knowledgeFile.filePath,
        platforms: ['a', 'b'],
        options: { publishDirectly: true },
        coverImageNames: ['image-1.png', 'image-2.png'],
      },
    ])
    expect(toast.error).toHaveBeenCalledExactlyOnceWith('b: 尚未登录', { description: '平台b' })
    expect(toast.warning).toHaveBeenCalledExactlyOnceWith('1 张图片未上传，请到平台上检查文章', {
      description: '平台a',
    })
    expect(toast.success).toHaveBeenCalledExactlyOnceWith('发布成功')
    expect([card('a'), card('b')].flatMap(readScreen)).toEqual([
      '平台a [甲] [发布记录 (1)] [发布]',
      '平台b 未登录 [发布记录 (0)] [前往登录]',
    ])
    // The publish handler is still the slow one, so the card is seen in the middle of a post,
    // without its buttons. The final wait lets that reply arrive before the test ends.
    await press('发布', within(card('a')))
    await press('确认并发布')
    expect(readScreen(card('a'))).toEqual(['平台a [甲]'])
    await elapse(1000)
  })

  // The message of an `AppError` is shown to the user as it is, whereas any other error is
  // replaced by the general words.
  test.each([
    ['投放操作超时（5分钟）', new AppError('timeout', '投放操作超时（5分钟）')],
    ['发布失败', new Error('Unexpected')],
  ])('a failure is reported with "%s" and leaves the dialog usable', async (words, error) => {
    await openDialog({ a: '甲' })
    fakeMain.handle({ 'platformPublish:publish': () => Promise.reject(error) })
    for (const name of ['发布', '确认并发布']) await press(name)
    expect(toast.error).toHaveBeenCalledExactlyOnceWith(words)
    expect(screen.getByRole('button', { name: '发布' })).toHaveProperty('disabled', false)
  })

  // Two of the three cover places are taken, which leaves one. The second case is a single byte
  // over 5 × 1024 × 1024.
  test.each([
    ['a.gif', 'image/gif', 1, '仅支持 JPG/JPEG/PNG 格式'],
    ['a.png', 'image/png', 5 * 1024 * 1024 + 1, '图片大小不能超过 5MB'],
  ])('with one free place only the first file, %s, is checked', async (name, type, size, message) => {
    const info = vi.spyOn(toast, 'info').mockClear()
    await openDialog({})
    const file = new File([new Uint8Array(size)], name, { type })
    // The same faulty file is given twice. One error message shows that the surplus file is
    // dropped before the checks and not after them.
    fireEvent.change(document.querySelector('input[type=file]')!, { target: { files: [file, file] } })
    await elapse()
    expect(info).toHaveBeenCalledExactlyOnceWith('最多选择 1 张')
    expect(toast.error).toHaveBeenCalledExactlyOnceWith(`${name}: ${message}`)
  })

  test('hidden platforms are stored by "完成" and restored by closing', async () => {
    await openDialog({})
    const hide = async (name: string, leaveWith: string) => {
      await press('配置平台')
      fireEvent.click(screen.getByRole('checkbox', { name }))
      await press(leaveWith)
    }
    // Platform a is hidden and kept, platform b is hidden and then abandoned. Storage therefore
    // names a alone, and b is the one card left.
    await hide('平台a', '完成')
    await hide('平台b', '关闭')
    expect(localStorage.getItem('publish_hidden_platforms')).toBe('["a"]')
    expect(screen.getAllByRole('listitem')).toEqual([card('b')])
  })

  test('each platform shows its login and records, and only logged-in ones can be chosen for a batch', async () => {
    const logins: Record<string, string | undefined> = { a: '小禾', b: '' }
    await openDialog(logins, { a: 2 })
    expect(readScreen()).toEqual([
      '发布文章到内容平台',
      'GEO 内容/100%25.md',
      '[配置平台] [关闭]',
      '封面图片',
      '[封面图说明] [封面 1] 1 [删除封面 1] [封面 2] 2 [删除封面 2] [上传封面]',
      '支持JPG/PNG格式，最多3张，每张不超过5MB，尺寸不低于450×300',
      '平台a [小禾] [发布记录 (2)] [发布]',
      '平台b 未登录 [发布记录 (0)] [前往登录]',
      '[批量发布]',
    ])
    await press('批量发布')
    const batch = () => readScreen().slice(-3)
    expect(batch()).toEqual([
      '[平台a checked] 平台a [小禾]',
      '平台b 未登录',
      '[取消全选] [暂不发布] [发布到 1 个平台]',
    ])
    // After a logout, the platform can still be deselected.
    for (const [name, shown] of [
      [undefined, '未登录'],
      ['小禾', '[小禾]'],
    ]) {
      // The name is removed and then put back, with a change event each time. The checkmark must
      // outlast both, although a logged-out platform could not be newly chosen.
      logins.a = name
      fakeMain.send('browser:authChanged', { platform: 'a', domain: 'a.example', removed: !name })
      await elapse(1000)
      expect(batch()[0]).toBe(`[平台a checked] 平台a ${shown}`)
    }
    await press('取消全选')
    expect(batch()).toEqual(['[平台a] 平台a [小禾]', '平台b 未登录', '[全选] [暂不发布] [选择平台 disabled]'])
    await press('暂不发布')

    // The file has a heading and no body. `prepareArticle` refuses that for the paid branch, but
    // this confirmation opens and takes its title from the heading.
    fakeMain.handle({ 'localfiles:readText': () => '# 台灯' })
    await press('发布')
    expect(readScreen(latestDialog())).toEqual([
      '发布确认',
      '文章即将发布至以下平台：',
      '文章标题： 台灯 目标文件： 100%25 目标平台： 平台a（账号：小禾）',
      '[暂不发布] [确认并发布]',
    ])
    await press('暂不发布')
    await press('配置平台')
    await press('取消全选')
    expect(readScreen()).toEqual([
      '管理发布平台',
      '[完成] [关闭]',
      '[全选]',
      '[平台a] 平台a',
      '[平台b] 平台b',
    ])
  })

  // Each inner array is spread into `names`: the buttons to press before the search. The empty one
  // examines the dialog as it first opens.
  test.each([[], ['批量发布'], ['封面 1']])(
    'every button of the dialog does something after %j',
    async (...names) => {
      const open = async () => {
        await openDialog({ a: '小禾' })
        for (const name of names) fireEvent.click(screen.getAllByRole('button', { name })[0])
        await elapse()
      }
      // Opening the file picker changes nothing on the page in jsdom. The spy is passed along so
      // that calling `click` on the file input can count as an effect of the upload button.
      const chooseFile = vi.spyOn(HTMLInputElement.prototype, 'click')
      expect(await findDeadButtons(open, [chooseFile])).toEqual([])
    },
  )

  test('covers can be looked at one after the other and deleted', async () => {
    await openDialog({})
    await press('封面 1')
    const shown = () => readScreen(latestDialog()).slice(2)
    expect(shown()).toEqual(['[上一张] 封面 1 [下一张]', '1 / 2'])
    // Browsing wraps around: going back from cover 1 of 2 leads to cover 2, and going forward from
    // there to cover 1.
    await press('上一张')
    expect(shown()).toEqual(['[上一张] 封面 2 [下一张]', '2 / 2'])
    await press('下一张')
    expect(shown()[1]).toBe('1 / 2')
    await press('关闭', within(latestDialog()))

    // The first deletion fails and the second succeeds. The second press finds its button only if
    // the cover stayed in place after the failure.
    for (const reply of [
      () => Promise.reject(new AppError('io_error', '')),
      () => ({ success: true }) as const,
    ]) {
      fakeMain.handle({ 'localfiles:delete': reply })
      await press('删除封面 1')
    }
    expect(toast.error).toHaveBeenCalledExactlyOnceWith('图片删除失败')
    expect(fakeMain.calls('localfiles:delete')[1].path).toMatch(
      /^brands\/[\w-]+\/knowledge\/\.publish-images\/\w+\/image-1\.png$/,
    )
    // The remaining cover moves up and is now number 1.
    expect(readScreen()).toContain('[封面图说明] [封面 1] 1 [删除封面 1] [上传封面]')
  })

  /** Stand-ins for the browser's pictures. The content of each is its size, and what was drawn where. */
  function fakePictures() {
    class FakeImage {
      onload = () => {}
      naturalWidth = 0
      naturalHeight = 0
      set src(uri: string) {
        ;[this.naturalWidth, this.naturalHeight] = atob(uri.split(',')[1]).split('x').map(Number)
        // The delay lets code that assigns `onload` after `src` still be called, because the
        // handler is looked up when the timer fires.
        setTimeout(() => this.onload())
      }
    }
    class FakeCanvas {
      place = ''
      constructor(
        readonly width: number,
        readonly height: number,
      ) {}
      getContext = () => ({ drawImage: (_: unknown, x: number, y: number) => (this.place = `${x} ${y}`) })
      /**
       * The blob's text is the canvas size and the drawing position, such as `900x600 from 0
       * -150`, so the stored data tells how a picture was cropped.
       */
      convertToBlob = async () => new Blob([`${this.width}x${this.height} from ${this.place}`])
    }
    vi.stubGlobal('Image', FakeImage)
    vi.stubGlobal('OffscreenCanvas', FakeCanvas)
    // The globals are restored when the calling test finishes, even if it fails, so other tests do
    // not see the fakes.
    onTestFinished(() => void vi.unstubAllGlobals())
  }

  test('picked pictures are checked, cropped one after the other and stored', async () => {
    fakePictures()
    await openDialog({})
    fakeMain.handle({
      'localfiles:writeBinary': () => ({ success: true }),
      'localfiles:delete': () => ({ success: true }),
    })
    // Both existing covers go first to make room for three files. The second cover becomes number
    // 1 after the first deletion, hence the same button twice.
    for (const _ of [1, 2]) await press('删除封面 1')
    // Each file's content is its own size, which `FakeImage` reads back. One is a pixel too low,
    // and one has exactly the smallest size allowed.
    const files = ['450x299', '450x300', '900x900'].map(
      size => new File([size], `${size}.png`, { type: 'image/png' }),
    )
    fireEvent.change(document.querySelector('input[type=file]')!, { target: { files } })
    await vi.waitFor(() => screen.getByText('图片编辑'))
    expect(toast.error).toHaveBeenCalledExactlyOnceWith('450x299.png: 图片尺寸需大于 450×300')
    for (const number of [1, 2]) {
      expect(readScreen(latestDialog()).at(-1)).toBe('[取消] [确认上传 disabled]')
      // jsdom does not load pictures, so the load event is sent by hand. Confirming stays disabled
      // until it arrives, for each picture anew.
      fireEvent.load(latestDialog().querySelector('button img')!)
      await press('确认上传')
      await vi.waitFor(() => screen.getByAltText(`封面 ${number}`))
    }
    const stored = fakeMain.calls('localfiles:writeBinary').map(({ dataUrl }) => atob(dataUrl.split(',')[1]))
    // Crops have the ratio 3:2. A picture of 450×300 fits as it is. One of 900×900 keeps its width
    // and gets the height 900 × 2 / 3 = 600; centring it shifts the drawing by (600 − 900) / 2 =
    // −150.
    expect(stored).toEqual(['450x300 from 0 0', '900x600 from 0 -150'])
    expect(screen.queryByText('图片编辑')).toBeNull()
  })
})
