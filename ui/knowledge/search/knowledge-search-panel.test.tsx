// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { AppError } from '../../../common/app-error'
import { readKnowledgePath } from '../../../common/knowledge-path'
import type { GlobalSearchReply, LineMatch } from '../../../common/knowledge-records'
import { fakeMain } from '../../testing-bridge'
import { readScreen, renderScreen } from '../../testing-screen'
import { excerptOf } from './line-excerpt'

const { KnowledgeSearchPanel } = await import('./knowledge-search-panel')
const { useWorkspaceStore: store } = await import('../../workspace-store')

const brandId = crypto.randomUUID()
let replies: ((reply: GlobalSearchReply) => void)[]

beforeEach(() => {
  store.setState(store.getInitialState())
  replies = []
  fakeMain.handle({ 'knowledge:globalSearch': () => new Promise(resolve => replies.push(resolve)) })
  open()
})
afterEach(cleanup)

const open = () => renderScreen(<KnowledgeSearchPanel brandId={brandId} onBack={() => {}} />)

const type = (value: string) => fireEvent.change(screen.getByRole('textbox'), { target: { value } })

/** Types the queries without a pause. Returns a function that replies with one line in each of the given files. */
async function search(...queries: string[]) {
  const index = replies.length
  queries.forEach(type)
  await waitFor(() => expect(replies).toHaveLength(index + 1), { timeout: 10_000 })
  const matches: LineMatch[] = [{ lineNumber: 1, lineContent: '净水滤芯', marks: [[2, 4]] }]
  return (...ids: string[]) =>
    act(async () => {
      const data = ids.map(readKnowledgePath).map(id => ({ itemId: id, title: '', filePath: id, matches }))
      replies[index]({ success: true, data })
      await new Promise(resolve => setTimeout(resolve))
    })
}

test('one request follows a burst of typing, and only the latest reply counts', async () => {
  const replyToOld = await search('滤', '滤芯')
  const replyToNew = await search('滤芯 ')
  expect(fakeMain.calls('knowledge:globalSearch').map(({ query }) => query)).toEqual(['滤芯', '滤芯 '])
  await replyToNew('profile/overview.md')
  await replyToOld('old.md')
  await screen.findByRole('listitem')
  expect(readScreen()).toEqual([
    '[返回]',
    '搜索',
    '[刷新] [清除搜索结果] [全部叠起]',
    '[输入关键词搜索知识库内容... 滤芯 ] [大小写敏感 (Aa)] [全字匹配 (ab)] [正则表达式 (.*)]',
    '1 个文件中有 1 个结果',
    '[品牌概述.md 品牌画像 1 expanded] [净水 滤芯]',
  ])
  expect(document.querySelector('mark')!.textContent).toBe('滤芯')

  const replyWithMost = await search('滤')
  await replyWithMost(...Array.from({ length: 1000 }, (_, index) => `${index}.md`))
  await screen.findByText('1000 个文件中有 1000 个结果，可能还有更多', {}, { timeout: 10_000 })

  const replyAfterClear = await search('水')
  fireEvent.click(screen.getByLabelText('清除搜索结果'))
  await replyAfterClear('late.md')
  expect(store.getState().globalSearchResults).toEqual([])
})

test('a changed rule searches again, and a found line opens in its document', async () => {
  await (await search('滤芯'))('100%.md')
  for (const rule of ['大小写敏感 (Aa)', '正则表达式 (.*)']) {
    const button = screen.getByLabelText(rule)
    button.focus()
    // The press gives the focus to the field, where typing continues.
    expect(fireEvent.mouseDown(button)).toBe(false)
    expect(document.activeElement).toBe(screen.getByRole('textbox'))
    fireEvent.click(button)
  }
  await waitFor(() => expect(replies).toHaveLength(2))
  expect(fakeMain.calls('knowledge:globalSearch').at(-1)).toEqual({
    brandId,
    searchId: expect.stringContaining(brandId),
    query: '滤芯',
    limit: 1000,
    caseSensitive: true,
    wholeWord: false,
    useRegex: true,
  })
  expect(screen.getByLabelText('正则表达式 (.*)').ariaPressed).toBe('true')
  fireEvent.click(screen.getByText('滤芯'))
  expect(store.getState()).toMatchObject({
    knowledgeViewMode: 'editor',
    knowledgeItemId: 'knowledge/100%.md',
    editorScrollTarget: 'L1',
    searchHistoryActive: true,
  })
})

test('the panel opens with the previous search selected, so that typing replaces it', () => {
  type('滤芯')
  cleanup()
  open()
  const field = screen.getByRole<HTMLInputElement>('textbox')
  expect([field.selectionStart, field.selectionEnd]).toEqual([0, 2])
})

test('collapsing every file turns the toggle into "expand all"', async () => {
  await (await search('滤芯'))('a.md', 'b.md')
  await screen.findByText('2 个文件中有 2 个结果')
  for (const name of ['a.md', 'b.md']) fireEvent.click(screen.getByText(name))
  expect(screen.queryAllByText('滤芯')).toEqual([])
  fireEvent.click(screen.getByLabelText('全部展开'))
  expect(screen.getAllByText('滤芯')).toHaveLength(2)

  // A new search shows what it finds.
  fireEvent.click(screen.getByText('a.md'))
  fireEvent.click(screen.getByLabelText('清除搜索结果'))
  await (await search('滤'))('a.md')
  await screen.findByText('滤芯')
})

test.each([
  ['INVALID_REGEX', '正则表达式语法错误'],
  ["Cannot find module 'thread.js'", '搜索服务启动失败，请重启应用重试'],
])('the failure "%s" replaces the results by its error line', async (message, line) => {
  await (await search('滤芯'))('a.md')
  fakeMain.handle({ 'knowledge:globalSearch': () => Promise.reject(new AppError('internal', message)) })
  fireEvent.click(screen.getByLabelText('刷新'))
  await screen.findByText(line)
  expect(store.getState().globalSearchResults).toEqual([])
})

test.each<[string, LineMatch['marks'], string]>([
  [
    'xabcxabc',
    [
      [1, 4],
      [5, 8],
    ],
    'x[abc]x[abc]',
  ],
  [`${'😀'.repeat(20)}.目标`, [[41, 43]], `…${'😀'.repeat(6)}.[目标]`],
  [
    'a'.repeat(900),
    [
      [0, 1],
      [800, 801],
    ],
    `[a]${'a'.repeat(399)}`,
  ],
])('a line is shown around its first mark (%#)', (lineContent, marks, shown) => {
  const stretches = excerptOf({ lineNumber: 1, lineContent, marks })
  expect(stretches.map(({ text, isMarked }) => (isMarked ? `[${text}]` : text)).join('')).toBe(shown)
})
