// @vitest-environment jsdom
import { act, fireEvent, render, screen } from '@testing-library/react'
import { createElement } from 'react'
import { toast } from 'sonner'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../common/app-error'
import { readKnowledgePath } from '../../../common/knowledge-path'
import { fakeMain } from '../../testing-bridge'
import type { SessionSettings } from './file-session'

const { EditorFooter, QuestionBar } = await import('./editor-bars')
const { FileSession } = await import('./file-session')
const { followDocuments } = await import('./drafts')
const { saveAllFiles, settleFiles, unsavedFiles } = await import('./unsaved-files')
const { UnsavedFilesGuard } = await import('./unsaved-files-guard')

const DRAFT_KEY = 'velmora-draft:knowledge:materials%2Fa.md'

/** The file on disk. Its text is undefined while it doesn't exist. */
let disk: { text?: string; writes: string[]; beforeWrite?(): unknown; isLocked?: boolean }

beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
  unsavedFiles.setState(new Map(), true)
  disk = { text: 'stored', writes: [] }
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
const fillStorage = () =>
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('Quota exceeded')
  })
const refuseWrites = () => (disk.beforeWrite = () => Promise.reject(new Error('Disk full')))
const storedDraft = () => JSON.parse(localStorage.getItem(DRAFT_KEY) ?? '{}').content

async function open(settings: Partial<SessionSettings> = {}) {
  const session = new FileSession({
    fileKey: 'materials/a.md',
    fileType: 'md',
    scene: 'knowledge',
    brandId: 'one',
    readOnly: false,
    autoSaveDelay: 2000,
    async onLoad() {
      if (disk.isLocked) throw new Error('Locked')
      return {
        content: disk.text ?? '',
        contentType: 'text',
        ...(disk.text === undefined && { failure: 'missing' }),
      }
    },
    async onSave(text, expected) {
      await disk.beforeWrite?.()
      if (expected !== undefined && disk.text !== expected && disk.text !== text)
        throw new AppError('conflict', '', { type: disk.text === undefined ? 'missing' : 'changed' })
      disk.writes.push((disk.text = text))
    },
    ...settings,
  })
  const close = session.open()
  await pass()
  return { session, state: session.store.getState, close: () => pass(void close()) }
}

test('saves once after a pause, and at once when the file is left', async () => {
  const { session, close } = await open()
  session.change('a')
  await pass(1500)
  session.change('ab')
  await pass(1999)
  expect(disk.writes).toEqual([])
  await pass(1)
  session.change('abc')
  await close()
  expect(disk.writes).toEqual(['ab', 'abc'])
})

test('saves every four seconds while somebody writes without a pause', async () => {
  const { session } = await open()
  for (let second = 0; second < 8; second++) {
    session.change(String(second))
    await pass(1000)
  }
  expect(disk.writes).toEqual(['3', '7'])
})

test('saves run one at a time, and a flush or a reopening waits for them', async () => {
  const delays = [9000, 10]
  disk.beforeWrite = () => new Promise(resolve => setTimeout(resolve, delays.shift()))
  const first = await open()
  first.session.change('slow')
  await pass(2000)
  first.session.change('newest')
  const flushed = first.session.flushSave().then(() => [...disk.writes])
  await first.close()
  const second = await open()
  await pass(10_000)
  expect(await flushed).toEqual(['slow', 'newest'])
  expect(second.session.getCurrentContent()).toBe('newest')
})

test('a file that cannot be read is not edited until a retry succeeds', async () => {
  disk.isLocked = true
  const { session, state } = await open()
  session.change('x')
  expect([state().loadFailure, await session.flushSave(), disk.writes]).toEqual(['unreadable', false, []])
  disk.isLocked = false
  await session.load()
  expect([state().loadFailure, state().shown?.content]).toEqual([undefined, 'stored'])
})

test('a failed save becomes a draft, which is saved only with a change or for publishing', async () => {
  refuseWrites()
  const first = await open()
  first.session.change('mine')
  expect(await first.session.flushSave()).toBe(false)
  expect(first.state().unsaved).toEqual({ reason: 'failed', hasDraft: true })
  await first.close()

  disk.beforeWrite = undefined
  const second = await open()
  second.session.applyDraft()
  expect(second.state()).toMatchObject({ shown: { content: 'mine' }, unsaved: { reason: 'restored' } })
  await second.close()
  expect(disk.writes).toEqual([])

  const third = await open()
  third.session.applyDraft()
  expect(await third.session.flushSave()).toBe(true)
  expect([disk.text, storedDraft()]).toEqual(['mine', undefined])
})

test('text stays pending when neither the file nor the storage takes it', async () => {
  refuseWrites()
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('Quota exceeded')
  })
  const { session, state } = await open()
  session.change('mine')
  await pass(2000)
  expect(state()).toMatchObject({ isSaving: false, unsaved: { reason: 'failed', hasDraft: false } })
  disk.beforeWrite = undefined
  await pass(10_000)
  expect([disk.text, state().unsaved]).toEqual(['mine', undefined])
})

test('text that could be stored nowhere is there again when the file is reopened', async () => {
  localStorage.setItem(DRAFT_KEY, '{"content":"old draft"}')
  const first = await open()
  refuseWrites()
  const storage = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('Quota exceeded')
  })
  first.session.change('newest')
  await first.close()
  const notice = toast.getToasts().at(-1)
  expect(notice).toMatchObject({ title: '「a.md」未能保存', action: { label: '重试' } })

  const second = await open()
  expect(second.state()).toMatchObject({ shown: { content: 'newest' }, unsaved: { hasDraft: false } })
  disk.text = 'agent'
  disk.beforeWrite = undefined
  second.session.blur()
  await pass()
  expect([disk.text, second.state().unsaved?.reason]).toEqual(['agent', 'changed'])
  await second.session.takeFileVersion()
  expect(second.session.getCurrentContent()).toBe('newest')

  storage.mockRestore()
  await second.session.takeFileVersion()
  expect([second.session.getCurrentContent(), storedDraft()]).toEqual(['agent', 'newest'])
  second.session.discardDraft()
  expect(second.state().offeredDraft?.content).toBe('old draft')
})

test('drafts follow their document into a renamed folder, and go with a deleted one', async () => {
  const draft = (name: string) => `velmora-draft:knowledge:${encodeURIComponent(name)}`
  for (const name of ['a/1.md', 'ab.md', 'b/1.md', 'gone.md'])
    localStorage.setItem(draft(name), JSON.stringify({ content: name, brandId: 'one' }))
  localStorage.setItem(`${draft('a/1.md')}:two`, '{"content":"of two"}')
  const [from, to, deleted] = ['a', 'b', 'gone.md'].map(readKnowledgePath)
  followDocuments({
    brandId: 'one',
    moves: [
      { from, to },
      { from: deleted, to: null },
    ],
  })
  expect(Object.keys(localStorage).sort()).toEqual([
    `${draft('a/1.md')}:two`,
    draft('ab.md'),
    draft('b/1.md'),
  ])

  const { session, state } = await open({ fileKey: 'b/1.md' })
  expect(state().offeredDraft?.content).toBe('a/1.md')
  session.discardDraft()
  expect(state().offeredDraft?.content).toBe('b/1.md')
})

test('what is typed into a document after it was renamed elsewhere is offered under its new name', async () => {
  const { session, close } = await open()
  const [from, to] = ['materials/a.md', 'new.md'].map(readKnowledgePath)
  disk.text = undefined
  followDocuments({ brandId: 'one', moves: [{ from, to }] })
  session.change('mine')
  await close()
  disk.text = 'stored'
  expect((await open({ fileKey: 'new.md' })).state().offeredDraft?.content).toBe('mine')
  expect(storedDraft()).toBeUndefined()
})

test('a draft that the full storage cannot move stays where it was', () => {
  localStorage.setItem(DRAFT_KEY, '{"content":"mine"}')
  const store = Storage.prototype.setItem
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    if (key !== DRAFT_KEY) throw new Error('Quota exceeded')
    store.call(this, key, value)
  })
  const [from, to] = ['a.md', 'a much longer name.md'].map(name => readKnowledgePath(`materials/${name}`))
  followDocuments({ brandId: 'one', moves: [{ from, to }] })
  expect(storedDraft()).toBe('mine')
})

test('a draft that replaces newer text leaves that text as a draft', async () => {
  localStorage.setItem(DRAFT_KEY, '{"content":"old","savedAt":"2026-01-01T00:00:00.000Z"}')
  const onLoad = async () => ({ content: disk.text!, contentType: 'text', lastModified: Date.now() }) as const
  const { session } = await open({ onLoad })
  session.applyDraft()
  session.change('old!')
  await session.flushSave()
  expect([disk.text, storedDraft()]).toEqual(['old!', 'stored'])
})

test('a restored draft never replaces text unasked that was written since it was begun', async () => {
  const { session, state } = await open()
  session.change('mine')
  disk.text = 'agent'
  await session.flushSave()
  await session.takeFileVersion()
  const storage = fillStorage()
  session.applyDraft()
  expect([await session.flushSave(), state().unsaved?.reason, disk.text]).toEqual([false, 'changed', 'agent'])

  storage.mockRestore()
  await session.takeFileVersion()
  session.applyDraft()
  expect([await session.flushSave(), disk.text, storedDraft()]).toEqual([true, 'mine', 'agent'])
})

test('a restored draft that is given up after all leaves no draft of what is in the file', async () => {
  localStorage.setItem(DRAFT_KEY, '{"content":"old"}')
  const first = await open()
  first.session.applyDraft()
  await first.close()
  const { session, state } = await open()
  session.discardDraft()
  expect([state().offeredDraft, storedDraft()]).toEqual([undefined, undefined])
})

test('creating a missing file again does not replace one that has come back', async () => {
  const { session, state } = await open()
  session.change('mine')
  disk.text = undefined
  await session.flushSave()
  disk.text = 'agent'
  await session.saveAnyway()
  expect([state().unsaved?.reason, disk.text]).toEqual(['changed', 'agent'])
})

test('text that could be stored nowhere stays unsaved in the next editor, also while its file is missing', async () => {
  fillStorage()
  disk.beforeWrite = () => new Promise((_, reject) => setTimeout(reject, 1000))
  const first = await open()
  first.session.change('mine')
  void first.close()
  const second = open()
  const unsaved = saveAllFiles()
  await pass(5000)
  expect((await unsaved).map(session => session.getCurrentContent())).toEqual(['mine'])

  refuseWrites()
  await (await second).close()
  disk.text = undefined
  const { session } = await open()
  disk.text = 'stored'
  await session.reload()
  expect(session.getCurrentContent()).toBe('mine')
})

test('each brand is offered its own draft', async () => {
  refuseWrites()
  for (const brandId of ['one', 'two']) {
    const { session, state, close } = await open({ brandId })
    expect(state().offeredDraft).toBeUndefined()
    session.change(`of ${brandId}`)
    await close()
  }
  expect(Object.keys(localStorage).sort()).toEqual([DRAFT_KEY, `${DRAFT_KEY}:two`])
  ;(await open()).session.discardDraft()
  expect((await open({ brandId: 'two' })).state().offeredDraft?.content).toBe('of two')
})

test('a change on disk waits for the blur, and then offers a restored draft again', async () => {
  localStorage.setItem(DRAFT_KEY, '{"content":"draft"}')
  const { session, state } = await open()
  session.applyDraft()
  session.focus()
  disk.text = 'agent'
  await session.reload()
  expect(state().shown?.content).toBe('draft')
  session.blur()
  await pass()
  expect(state()).toMatchObject({ shown: { content: 'agent' }, offeredDraft: { content: 'draft' } })
})

test('its own save does not reset the view', async () => {
  const { session, state } = await open()
  const { revision } = state()
  session.change('mine')
  await pass(2000)
  await session.reload()
  expect(state().revision).toBe(revision)
})

test.each([
  { reason: 'changed', text: 'agent', afterLeaving: { file: 'agent', draft: 'left' } },
  { reason: 'missing', text: undefined, afterLeaving: { file: 'left', draft: undefined } },
])('asks before saving over a $reason file, and keeps the text when left', async row => {
  const { reason, text, afterLeaving } = row
  const first = await open()
  first.session.change('left')
  disk.text = text
  await first.close()
  expect({ file: disk.text, draft: storedDraft() }).toEqual(afterLeaving)

  disk.text = 'stored'
  const { session, state } = await open()
  session.change('mine')
  disk.text = text
  await pass(2000)
  expect([state().unsaved?.reason, disk.text, storedDraft()]).toEqual([reason, text, 'mine'])
  await session.saveAnyway()
  expect([state().unsaved, disk.text, storedDraft()]).toEqual([undefined, 'mine', afterLeaving.draft])
})

test('text stays unsaved when its document is gone and cannot be created again', async () => {
  const { session, close } = await open({
    async onSave(_, expected) {
      throw expected === undefined ? new Error('Locked') : new AppError('conflict', '', { type: 'missing' })
    },
  })
  session.change('mine')
  await close()
  expect([...unsavedFiles.getState().values()]).toEqual([session])
})

test('leaving a document does not undo its deletion in the application', async () => {
  const { session, close } = await open()
  session.change('mine')
  disk.text = undefined
  followDocuments({ brandId: 'one', moves: [{ from: readKnowledgePath('materials/a.md'), to: null }] })
  await close()
  expect(disk.writes).toEqual([])
})

test('drafts outlive typing, saving and further drafts until the user has decided about each', async () => {
  localStorage.setItem(DRAFT_KEY, '{"content":"first"}')
  const { session, close } = await open()
  session.change('saved')
  await session.flushSave()
  session.change('second')
  refuseWrites()
  await close()

  disk.beforeWrite = undefined
  const { session: next, state } = await open()
  expect(state().offeredDraft?.content).toBe('second')
  next.applyDraft()
  next.change('second!')
  await next.flushSave()
  const last = await open()
  expect([disk.text, last.state().offeredDraft?.content]).toEqual(['second!', 'first'])
  last.session.discardDraft()
  expect([last.state().offeredDraft, storedDraft()]).toEqual([undefined, undefined])
})

test('a delete drops what is pending only when it succeeds', async () => {
  const { session, close } = await open()
  session.change('kept')
  await expect(session.runDelete(() => Promise.reject(new Error('Locked')))).rejects.toThrow()
  await pass(2000)
  session.change('dropped')
  await session.runDelete(async () => (disk.text = undefined))
  await close()
  expect([disk.writes, storedDraft()]).toEqual([['kept'], undefined])
})

test('text over the limit is reported once and kept as a draft', async () => {
  const { session, close } = await open({ maxLength: 6 })
  session.change('1234567')
  session.change('12345678')
  await pass(2000)
  await close()
  expect([disk.writes, storedDraft()]).toEqual([[], '12345678'])
  expect(
    JSON.stringify(fakeMain.calls('tracking:track')).match(/editor_length_limit_exceeded/g),
  ).toHaveLength(1)
})

test('a closing window keeps pending text as a draft', async () => {
  const { session } = await open()
  session.change('last words')
  dispatchEvent(new Event('pagehide'))
  expect(storedDraft()).toBe('last words')
})

test('the footer says whether the text is in the file', async () => {
  vi.setSystemTime(new Date(2025, 2, 4, 9, 5))
  const { session } = await open({ fileKey: 'materials/b.md', maxLength: 10 })
  const { container } = render(createElement(EditorFooter, { session, maxLength: 10, isGenerated: false }))
  const after = async (step: () => unknown) => {
    await act(async () => void (await step()))
    return container.textContent
  }
  const type = (text: string) => async () => {
    session.change(text)
    await pass(2000)
  }
  expect(container.textContent).toBe('已保存6 / 10')
  disk.beforeWrite = () => new Promise(resolve => setTimeout(resolve, 1000))
  expect(await after(type('a'))).toBe('保存中...1 / 10')
  expect(await after(() => pass(1000))).toBe('已保存 09:05:031 / 10')
  refuseWrites()
  expect(await after(type('ab'))).toBe('保存失败，已保留本地草稿2 / 10')
  for (const [failure, shown] of [
    [new AppError('disk_full', ''), '保存失败：磁盘空间不足，请清理磁盘后重试3 / 10'],
    [
      new AppError('io_error', '', { type: 'permission_denied' }),
      '保存失败：文件写入权限不足，请检查保存路径权限，已保留本地草稿3 / 10',
    ],
    [new AppError('conflict', '', { type: 'changed' }), '尚未保存，已保留本地草稿3 / 10'],
  ] as const) {
    disk.beforeWrite = () => Promise.reject(failure)
    expect(await after(type('abc'))).toBe(shown)
  }
  expect(await after(type('a'.repeat(11)))).toBe('字数超出限制（最大 10 字），保存已暂停11 / 10')
})

const OFFER =
  '检测到本地有未保存的草稿。草稿时间: 2025/3/4 09:05:00 (远端更新时间: 2025/3/3 12:00:00)恢复草稿放弃草稿'
const CHANGED = '此文档已在别处被修改，您的修改尚未保存'

/** For each answer: the text in the file, the text on show, and the next question. */
test.each<[problem: string, question: string, answers: Record<string, string[]>]>([
  ['has a draft', OFFER, { 恢复草稿: ['stored', 'draft', ''], 放弃草稿: ['stored', 'stored', ''] }],
  [
    'was changed',
    `${CHANGED}查看新版本时，您的修改会留作草稿查看新版本用我的版本覆盖`,
    { 查看新版本: ['agent', 'agent', OFFER], 用我的版本覆盖: ['mine', 'mine', ''] },
  ],
  [
    'was changed while the storage is full',
    `${CHANGED}您的修改太大，无法留作草稿。查看新版本前，请先复制要保留的内容放弃修改并查看新版本用我的版本覆盖`,
    { 放弃修改并查看新版本: ['agent', 'agent', ''], 用我的版本覆盖: ['mine', 'mine', ''] },
  ],
  [
    'was deleted',
    '此文档已被删除或移动，您的修改尚未保存要用当前内容重新创建它吗？重新创建文档',
    { 重新创建文档: ['mine', 'mine', ''] },
  ],
])('the user decides about a file that %s', async (problem, question, answers) => {
  const lastModified = new Date(2025, 2, 3, 12).getTime()
  for (const [answer, [inFile, shown, nextQuestion]] of Object.entries(answers)) {
    vi.setSystemTime(new Date(2025, 2, 4, 9, 5))
    localStorage.clear()
    disk.text = 'stored'
    const draft = JSON.stringify({ content: 'draft', savedAt: new Date() })
    if (problem === 'has a draft') localStorage.setItem(DRAFT_KEY.replace('a.md', 'c.md'), draft)
    const { session } = await open({
      fileKey: 'materials/c.md',
      onLoad: async () => ({ content: disk.text!, contentType: 'text', lastModified }),
    })
    const { container, unmount } = render(createElement(QuestionBar, { session }))
    if (problem !== 'has a draft') {
      session.change('mine')
      disk.text = problem === 'was deleted' ? undefined : 'agent'
      if (problem.endsWith('full'))
        vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
          throw new Error('Quota exceeded')
        })
      await act(async () => void (await session.flushSave()))
    }
    expect(container.textContent).toBe(question)
    fireEvent.click(screen.getByRole('button', { name: answer }))
    await act(() => pass())
    expect([disk.text, session.getCurrentContent(), container.textContent]).toEqual([
      inFile,
      shown,
      nextQuestion,
    ])
    unmount()
    vi.restoreAllMocks()
  }
})

test('a closing window saves first, and asks about text that cannot be saved', async () => {
  const replies: string[] = []
  const reply = (name: string) => () => void replies.push(name)
  fakeMain.handle({
    'window:setUnsavedText': ({ isUnsaved }) => void replies.push(isUnsaved ? 'unsaved' : 'saved'),
    'window:acceptCloseRequest': () => {},
    'window:confirmClose': reply('close'),
    'window:cancelClose': reply('stay'),
  })
  render(createElement(UnsavedFilesGuard))
  const { session } = await open()
  const close = async (answer: string) => {
    await act(async () => fakeMain.send('window:close-request', undefined))
    await act(() => pass())
    const question = screen.getByRole('dialog').textContent
    fireEvent.click(screen.getByRole('button', { name: answer }))
    await act(() => pass(1000))
    return question
  }

  refuseWrites()
  await act(async () => session.change('mine'))
  const question = '文档尚未保存「a.md」的修改没有保存。'
  expect(await close('返回')).toBe(`${question}关闭后修改会留作草稿，下次打开文档时可以恢复。返回仍然关闭`)
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('Quota exceeded')
  })
  expect(await close('仍然关闭')).toBe(`${question}现在关闭会丢失这些修改。返回仍然关闭`)
  await expect(settleFiles()).rejects.toThrow('「a.md」的修改还没有保存')

  disk.beforeWrite = () => new Promise(resolve => setTimeout(resolve, 600))
  const isNoticed = () => JSON.stringify(toast.getToasts()).includes('正在保存文档，完成后自动关闭')
  fakeMain.send('window:close-request', undefined)
  await act(() => pass(550))
  expect(isNoticed()).toBe(true)
  await act(() => pass(100))
  expect([isNoticed(), screen.queryByRole('dialog'), disk.text]).toEqual([false, null, 'mine'])
  expect(replies).toEqual(['saved', 'unsaved', 'stay', 'close', 'saved', 'close'])
})
