// @vitest-environment jsdom
import { beforeEach, expect, test } from 'vitest'
import { AppError } from '../common/app-error'
import type { FileInformation } from '../common/ipc/requests-files'
import type { Brand } from '../common/schemas/brands'
import { fakeMain } from './testing-bridge'
import { DEFAULT_TAB_ORDER, loadTabOrder, TAB_ORDER_STORAGE_KEY } from './workspace/tab-order'

const { useWorkspaceStore } = await import('./workspace-store')
const store = useWorkspaceStore.getState

beforeEach(() => {
  fakeMain.handle({
    'localfiles:readInfo': () => {
      throw new AppError('not_found', 'No such file')
    },
  })
  useWorkspaceStore.setState(useWorkspaceStore.getInitialState(), true)
  store().setCurrentBrand({ id: 'b1' } as Brand)
})

test.each([
  ['/brands/b1/knowledge/reports/a.md#L3-7', true, 'editor', 'knowledge/reports/a.md', 'L3-7'],
  ['/brands/b1/knowledge/C%23%20%E5%85%A5%E9%97%A8.md#L3', true, 'editor', 'knowledge/C# 入门.md', 'L3'],
  ['/brands/b1/profile/overview.md', true, 'editor', 'knowledge/profile/overview.md', null],
  ['/brands/b1/knowledge/data/file.PDF', true, 'editor', 'knowledge/data/file.PDF', null],
  ['/brands/b1/knowledge/reports', true, 'list', 'knowledge/reports', null],
  ['/brands/b1/knowledge/100%.md', true, 'editor', 'knowledge/100%.md', null],
  ['/brands/b1/knowledge', false, 'list', null, null],
  ['/brands/b1/notes/a.md', false, 'list', null, null],
])('the link %s is opened: %s', (link, opened, mode, item, lines) => {
  useWorkspaceStore.setState({ activeTab: 'browser', isSidebarCollapsed: true, isRightPanelOpen: false })
  store().setEditorScrollTarget('L1')
  expect(store().navigateToPath(link)).toBe(opened)
  expect(store()).toMatchObject({
    knowledgeItemId: item,
    knowledgeViewMode: mode,
    editorScrollTarget: lines,
    knowledgeNavigationNonce: opened ? 1 : 0,
    activeTab: opened ? 'knowledge' : 'browser',
    isSidebarCollapsed: !opened,
    isRightPanelOpen: opened,
  })
})

test('a link to a scheduled task shows the tab but is left to the caller', () => {
  store().setIsRightPanelOpen(false)
  expect(store().navigateToPath('/brands/b1/cron/x')).toBe(false)
  expect(store()).toMatchObject({ activeTab: 'cron', isRightPanelOpen: true })
})

test('a file without an extension opens in the editor, unless the user has navigated elsewhere', async () => {
  const replies: ((information: FileInformation) => void)[] = []
  fakeMain.handle({ 'localfiles:readInfo': () => new Promise(resolve => replies.push(resolve)) })
  store().navigateToPath('/brands/b1/knowledge/data/LICENSE')
  store().navigateToPath('/brands/b1/knowledge/reports')
  expect(fakeMain.calls('localfiles:readInfo')[0]).toEqual({ path: '/brands/b1/knowledge/data/LICENSE' })
  const file = { isFile: true, isDirectory: false } as FileInformation
  replies[0](file)
  // A timer fires only after the reply has passed through all promises of the bridge.
  await new Promise(resolve => setTimeout(resolve))
  expect(store().knowledgeViewMode).toBe('list')
  replies[1](file)
  await expect.poll(() => store().knowledgeViewMode).toBe('editor')
  store().navigateToPath('/brands/b1/knowledge/2026.md')
  replies[2]({ isFile: false, isDirectory: true } as FileInformation)
  await expect.poll(() => store().knowledgeViewMode).toBe('list')
})

const reversed = [...DEFAULT_TAB_ORDER].reverse()
test.each([
  ['the user’s own', JSON.stringify(reversed), reversed],
  [
    'one with a tab of a later version and a repeated one',
    JSON.stringify([...reversed, 'new', 'cron']),
    reversed,
  ],
  ['one that lacks a tab', JSON.stringify(reversed.slice(1)), DEFAULT_TAB_ORDER],
  ['no JSON', 'insight', DEFAULT_TAB_ORDER],
  ['no list', '{}', DEFAULT_TAB_ORDER],
])('the stored tab order: %s', (_, stored, order) => {
  localStorage.setItem(TAB_ORDER_STORAGE_KEY, stored)
  expect(loadTabOrder()).toEqual(order)
})

test('a new tab order outlasts the page', () => {
  store().setTabOrder(reversed)
  expect([store().tabOrder, loadTabOrder()]).toEqual([reversed, reversed])
})

test('tags with the same name stay separate', () => {
  const tag = { name: 'a.md', path: 'knowledge/a.md', content: '[文件: a.md]' }
  store().addAttachedTag(tag)
  store().addAttachedTag(tag)
  store().removeAttachedTag(store().attachedTags[0].id)
  store().removeAttachedTag('unknown')
  expect(store().attachedTags).toMatchObject([tag])
  store().clearAttachedTags()
  expect(store().attachedTags).toEqual([])
})
