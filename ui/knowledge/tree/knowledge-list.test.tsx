// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react'
import { toast } from 'sonner'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../common/app-error'
import { assertWritableFileName } from '../../../common/file-names'
import { getSystemFileDisplayName, isSystemFile, KNOWLEDGE_SYSTEM_DIRS } from '../../../common/knowledge'
import { readKnowledgePath } from '../../../common/knowledge-path'
import type { KnowledgeTreeItem, KnowledgeTreeNode } from '../../../common/knowledge-records'
import type { Brand } from '../../../common/schemas/brands'
import type { KnowledgeItem } from '../../../common/schemas/knowledge-items'
import { fakeMain } from '../../testing-bridge'
import { readScreen, renderScreen } from '../../testing-screen'

const { KnowledgeList } = await import('./knowledge-list')
const { usePublishFlowStore } = await import('../../publishing/publish-flow-store')
const { useWorkspaceStore: store } = await import('../../workspace-store')

for (const kind of ['success', 'error', 'warning'] as const) vi.spyOn(toast, kind)

const brandId = crypto.randomUUID()
const done = { success: true } as const
const onImport = vi.fn()
let paths: string[]

/** Builds the nodes below a folder from the paths of the files. */
function nodesBelow(prefix: string): KnowledgeTreeNode[] {
  const names = paths
    .filter(path => path.startsWith(prefix))
    .map(path => path.slice(prefix.length).split('/')[0])
  return [...new Set(names)].map(name => {
    const id = readKnowledgePath(prefix + name)
    const path = id
    if (name.includes('.')) {
      const item = { id, file_path: path, title: name.split('.')[0] } as KnowledgeTreeItem
      return {
        id,
        path,
        item,
        kind: 'file',
        name: getSystemFileDisplayName(id) ?? name,
        isSystemFile: isSystemFile(id),
      }
    }
    const system = Object.values(KNOWLEDGE_SYSTEM_DIRS).find(folder => folder.path === prefix + name)
    return {
      id,
      path,
      kind: 'dir',
      name: system?.displayName ?? name,
      isSystemDir: !!system,
      children: nodesBelow(`${prefix}${name}/`),
    }
  })
}

beforeEach(() => {
  vi.clearAllMocks()
  store.setState({ ...store.getInitialState(), currentBrand: { id: brandId } as Brand })
  paths = ['materials/旧稿/深处/c.md', 'materials/a.txt', 'materials/b.pdf', 'profile/overview.md', 'top.md']
  fakeMain.handle({ 'knowledge:getTree': () => nodesBelow(''), 'knowledge:syncFileChange': () => done })
})
afterEach(cleanup)

const list = (brandId: string) => (
  <KnowledgeList brandId={brandId} refreshTrigger={0} onImport={onImport} onRequestDelete={() => {}} />
)
function renderList() {
  return renderScreen(list(brandId))
}
async function show() {
  renderList()
  await screen.findByText('top.md')
}

const key = (key: string, options = {}) => fireEvent.keyDown(document.activeElement!, { key, ...options })
const loads = () => fakeMain.calls('knowledge:getTree').length
const eventsOf = (event: string) => fakeMain.calls('tracking:track').filter(({ name }) => name === event)
const selected = () => [...document.querySelectorAll('[aria-selected=true]')].map(row => row.ariaLabel)

function writeOnDisk(path: string) {
  paths.push(path)
  fakeMain.send('brand-files:changed', { brandId, eventType: 'rename', filename: `knowledge/${path}` })
}

async function choose(row: string, entry: string) {
  fireEvent.contextMenu(screen.getByText(row))
  fireEvent.click(await screen.findByText(entry))
}

async function typeName(value: string) {
  const input = await screen.findByLabelText<HTMLInputElement>(/名称$/)
  fireEvent.change(input, { target: { value } })
  return input
}

async function submitName(value: string) {
  await typeName(value)
  key('Enter')
}

test.each([
  ['品牌画像', '新建文档', 'Overview', '同级目录下已存在名为 "Overview" 的文件'],
  ['品牌画像', '新建文档', '品牌概述', '同级目录下已存在名为 "品牌概述" 的文件'],
  ['top.md', '新建子目录', 'materials', '同级目录下已存在名为 "materials" 的文件夹'],
  ['旧稿', '重命名', 'A.txt', '同级目录下已存在名为 "A.txt" 的文件夹'],
  ['a.txt', '重命名', '.a', '名称不能以 . 开头'],
  ['a.txt', '重命名', '长'.repeat(81), '名称太长，请缩短后重试'],
  ['a.txt', '重命名', 'x/y', '名称中不能包含以下字符: \\ / : * ? " < > |'],
])('%s, %s: the name "%s" is refused', async (row, entry, name, warning) => {
  await show()
  await choose(row, entry)
  await submitName(name)
  expect(vi.mocked(toast.warning).mock.calls).toEqual([[warning]])
  expect(toast.error).not.toHaveBeenCalled()
})

test('a renamed file keeps its extension, and a failure is reported once', async () => {
  fakeMain.handle({
    'knowledge:renameItem': () => {
      throw new AppError('disk_full', '')
    },
  })
  await show()
  await choose('a.txt', '重命名')
  const input = await screen.findByLabelText<HTMLInputElement>('文档名称')
  expect([input.selectionStart, input.selectionEnd]).toEqual([0, 1])
  await submitName(' v1.2 ')
  await waitFor(() =>
    expect(vi.mocked(toast.error).mock.calls).toEqual([
      ['命名冲突或重命名失败', { description: '磁盘空间不足，请清理磁盘后重试' }],
    ]),
  )
  expect(fakeMain.calls('knowledge:renameItem')).toEqual([
    { brandId, id: 'knowledge/materials/a.txt', newTitle: 'v1.2', newFileName: 'v1.2.txt' },
  ])
})

test.each([
  [() => assertWritableFileName('1.', 'win32'), '无法使用名称“1.”：名称不能以句点或空格结尾'],
  [() => Promise.reject(new AppError('not_found', '', { filename: '旧稿' })), '文件已被移动或删除'],
])('a folder that cannot get its new name says why', async (refuse, description) => {
  fakeMain.handle({ 'knowledge:renameDirectory': refuse as never })
  await show()
  await choose('旧稿', '重命名')
  await submitName('1.')
  await waitFor(() =>
    expect(vi.mocked(toast.error).mock.calls).toEqual([['命名冲突或重命名失败', { description }]]),
  )
})

test.each([
  ['a.txt', '新.txt', 'materials/新.txt', () => key('Enter')],
  ['旧稿', '新稿', 'materials/新稿/图.md', () => fireEvent.click(screen.getByText('图.md'))],
])(
  'a document that is opened while %s gets a new name appears under its new path',
  async (row, name, path, open) => {
    paths.push('materials/旧稿/图.md')
    const rename = () => {
      paths = paths.map(path => path.replace(row, name))
      return done as typeof done & KnowledgeItem
    }
    fakeMain.handle({ 'knowledge:renameItem': rename, 'knowledge:renameDirectory': rename })
    await show()
    fireEvent.click(screen.getByText('旧稿'))
    fireEvent.click(screen.getByText(row), { ctrlKey: true })
    await choose(row, '重命名')
    await submitName(name)
    open()
    expect(store.getState().knowledgeViewMode).toBe('editor')
    await waitFor(() => expect(store.getState().knowledgeItemId).toBe(`knowledge/${path}`))
  },
)

test('a typed name survives a reload and the Enter of an input method, and Escape drops it', async () => {
  await show()
  fireEvent.click(screen.getByLabelText('新建文档'))
  const input = await typeName('周')
  writeOnDisk('materials/agent.md')
  await waitFor(() => expect(loads()).toBe(2))
  key('Enter', { isComposing: true })
  await act(() => new Promise(resolve => setTimeout(resolve)))
  expect(document.activeElement).toBe(input)
  expect(screen.queryByText('agent.md')).toBeNull()

  key('Escape')
  await screen.findByText('agent.md')
  expect(input.isConnected).toBe(false)
  expect(fakeMain.calls('knowledge:create')).toEqual([])
})

test('200 files written at once cause few reloads', async () => {
  await show()
  for (let i = 0; i < 200; i++) {
    writeOnDisk(`materials/旧稿/${i}.md`)
    if (i % 50 === 0) await act(() => new Promise(resolve => setTimeout(resolve)))
  }
  writeOnDisk('last.md')
  await screen.findByText('last.md')
  expect(loads()).toBeLessThanOrEqual(6)
})

test('a link reveals its node once the node exists, and later reloads leave the folders alone', async () => {
  await show()
  act(() => void store.getState().navigateToPath('knowledge/materials/旧稿/深处/new.md'))
  expect(screen.queryByText('深处')).toBeNull()
  writeOnDisk('materials/旧稿/深处/new.md')
  await waitFor(() => expect(selected()).toEqual(['new.md']))

  fireEvent.click(screen.getByLabelText('全部折叠'))
  writeOnDisk('later.md')
  await screen.findByText('later.md')
  expect(screen.queryByText('new.md')).toBeNull()

  act(() => void store.getState().navigateToPath('knowledge/materials/旧稿/深处/new.md'))
  expect(selected()).toEqual(['new.md'])
})

test('refreshing rebuilds the index and shows files that no event announced, or says that it failed', async () => {
  fakeMain.handle({ 'knowledge:rebuildIndex': () => void paths.push('found.md') as never })
  await show()
  const refresh = () => fireEvent.click(screen.getByLabelText('刷新目录树与索引'))
  refresh()
  await screen.findByText('found.md')
  await waitFor(() => expect(toast.success).toHaveBeenCalledWith('目录树与索引刷新成功', expect.anything()))
  fakeMain.handle({ 'knowledge:rebuildIndex': () => Promise.reject(new AppError('internal', '')) })
  refresh()
  await waitFor(() => expect(toast.error).toHaveBeenCalledOnce())
  expect(toast.success).toHaveBeenCalledOnce()
})

test('the late tree of the previous brand is dropped, and a failed load can be retried', async () => {
  let reply = (_: KnowledgeTreeNode[]) => {}
  fakeMain.handle({
    'knowledge:getTree': request => {
      if (request.brandId === brandId) return new Promise(resolve => (reply = resolve))
      if (loads() === 2) throw new AppError('internal', 'unreadable')
      return nodesBelow('profile/')
    },
  })
  const { rerender } = renderList()
  rerender(list(crypto.randomUUID()))
  await screen.findByText('获取知识库目录失败')
  fireEvent.click(screen.getByText('重试'))
  await screen.findByText('品牌概述.md')
  await act(async () => reply(nodesBelow('')))
  expect(screen.queryByText('top.md')).toBeNull()
})

test('the selection decides the import target, and the keyboard moves it', async () => {
  await show()
  screen.getByRole('tree').focus()
  for (const keys of [
    [],
    ['ArrowDown', 'ArrowDown'],
    ['ArrowRight', 'ArrowRight'],
    ['End', 'ArrowUp'],
    ['End'],
  ]) {
    for (const name of keys) key(name)
    fireEvent.click(screen.getByLabelText('上传文件'))
  }
  expect(onImport.mock.calls.flat()).toEqual([
    'knowledge',
    'knowledge/materials/旧稿',
    'knowledge/materials/旧稿/深处',
    'knowledge/profile',
    'knowledge',
  ])
})

test('selected nodes become chips: a document through its companion, and not at all without one', async () => {
  paths.push('materials/100%.pdf', 'materials/_parsed_100%.pdf.md')
  fakeMain.handle({ 'localfiles:exists': ({ path }) => path.endsWith('/materials/_parsed_100%25.pdf.md') })
  const insertChipToComposer = vi.fn()
  store.setState({ insertChipToComposer })
  await show()
  for (const name of ['b.pdf', '100%.pdf', '品牌画像'])
    fireEvent.click(screen.getByText(name), { ctrlKey: true })
  await choose('top.md', '添加至对话')
  await waitFor(() =>
    expect(insertChipToComposer.mock.calls.flat()).toEqual([
      {
        name: '_parsed_100%.pdf',
        path: 'knowledge/materials/_parsed_100%25.pdf.md',
        kind: 'file',
        extension: 'md',
      },
      { name: '品牌画像', path: 'knowledge/profile', kind: 'dir' },
    ]),
  )
  expect(vi.mocked(toast.error).mock.calls.map(([title]) => title)).toEqual(['暂不支持此文件类型'])
})

test('the Delete key asks about one entry, and never about the last of several', async () => {
  const onRequestDelete = vi.fn()
  renderScreen(
    <KnowledgeList
      brandId={brandId}
      onImport={onImport}
      onRequestDelete={onRequestDelete}
      refreshTrigger={0}
    />,
  )
  fireEvent.click(await screen.findByText('top.md'))
  screen.getByRole('tree').focus()
  key('Delete')
  expect(onRequestDelete).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id: 'knowledge/top.md' }))
  fireEvent.click(screen.getByText('a.txt'), { ctrlKey: true })
  key('Delete')
  expect(onRequestDelete).toHaveBeenCalledOnce()
  expect(toast.warning).toHaveBeenCalledExactlyOnceWith(
    '一次只能删除一个文件或文件夹，请只选中要删除的那一个',
  )
})

test('a failed folder deletion keeps its confirmation open for another try', async () => {
  fakeMain.handle({
    'knowledge:deleteDirectory': () => {
      if (fakeMain.calls('knowledge:deleteDirectory').length === 1) throw new AppError('io_error', 'busy')
      paths.shift()
      return done
    },
  })
  await show()
  await choose('旧稿', '删除')
  expect(readScreen(await screen.findByRole('dialog'))).toEqual([
    '删除文件夹确认',
    '确定要彻底删除文件夹 knowledge/原始物料与素材/旧稿 及其中的所有文档吗？该操作不可恢复！',
    '[取消] [确认删除]',
  ])
  const confirm = screen.getByText<HTMLButtonElement>('确认删除')
  fireEvent.click(confirm)
  await waitFor(() => expect(toast.error).toHaveBeenCalledWith('删除文件夹失败，请稍后重试', {}))
  await waitFor(() => expect(confirm.disabled).toBe(false))
  fireEvent.click(confirm)
  await waitFor(() => expect(screen.queryByText('旧稿')).toBeNull())
  const deletion = { brandId, dirPath: 'knowledge/materials/旧稿' }
  expect(fakeMain.calls('knowledge:deleteDirectory')).toEqual([deletion, deletion])
})

test.each([
  ['品牌画像', '[新建文档] [新建子目录] [添加至对话]'],
  ['旧稿', '[新建文档] [新建子目录] [添加至对话] [重命名] [删除]'],
  ['top.md', '[新建文档] [新建子目录] [添加至对话] [发布] [重命名] [删除]'],
  ['b.pdf', '[新建文档] [新建子目录] [添加至对话] [发布 disabled] [重命名] [删除]'],
  ['品牌概述.md', '[新建文档] [新建子目录] [添加至对话] [发布]'],
  ['', '[新建文档] [新建子目录] [添加至对话 disabled]'],
])('the menu of "%s" offers what can be done there', async (row, entries) => {
  await show()
  fireEvent.contextMenu(row ? screen.getByText(row) : screen.getByRole('tree'))
  expect(readScreen(await screen.findByRole('menu')).join(' ')).toBe(entries)
})

test('a document can be published from its menu', async () => {
  await show()
  await choose('top.md', '发布')
  const knowledgeFile = { brandId, filePath: 'knowledge/top.md' }
  await waitFor(() => expect(usePublishFlowStore.getState().source).toEqual({ knowledgeFile }))
})

test('a document that is created after its brand was left does not open in the next one', async () => {
  let finish = (_: KnowledgeItem) => {}
  fakeMain.handle({ 'knowledge:create': () => new Promise(resolve => (finish = resolve)) })
  await show()
  fireEvent.click(screen.getByLabelText('新建文档'))
  await submitName('周报')
  await waitFor(() => expect(fakeMain.calls('knowledge:create')).toHaveLength(1))
  const left = { currentBrand: { id: 'next' } as Brand, knowledgeItemId: null }
  act(() => store.setState(left))
  await act(async () => finish({} as KnowledgeItem))
  await waitFor(() => expect(eventsOf('workspace_knowledge_create')).toHaveLength(1))
  expect(store.getState()).toMatchObject(left)
})

test('the arrow of a folder only closes it, and the button of a row only opens its menu', async () => {
  await show()
  const row = (name: string) => screen.getByRole('treeitem', { name })
  fireEvent.click(row('原始物料与素材').querySelector('[aria-hidden]')!)
  expect(screen.queryByText('a.txt')).toBeNull()
  fireEvent.click(row('top.md').querySelector('button')!)
  expect(readScreen(await screen.findByRole('menu'))).toContain('[发布]')
  expect([selected(), store.getState().knowledgeItemId]).toEqual([
    [],
    store.getInitialState().knowledgeItemId,
  ])
})

/**
 * Drags a row onto another one, or onto the free space below the last one, in a tree that is scrolled a little. Returns
 * the row that was marked as the target.
 */
async function drag(from: string, to?: string) {
  const tree = screen.getByRole('tree')
  const [top, scrollTop] = [100, 28]
  tree.getBoundingClientRect = () => new DOMRect(0, top, 300, 600)
  tree.setPointerCapture = () => {}
  fireEvent.scroll(tree, { target: { scrollTop } })
  const placeOf = (name: string) => {
    const row = screen.getByRole('treeitem', { name })
    return { clientX: 50, clientY: top + Number.parseInt(row.style.top, 10) + 1 - scrollTop }
  }
  fireEvent.pointerDown(screen.getByText(from), { button: 0, ...placeOf(from) })
  fireEvent.pointerMove(tree, { buttons: 1, ...(to ? placeOf(to) : { clientX: 50, clientY: 690 }) })
  const marked = tree.querySelector<HTMLElement>('[data-marked]')?.dataset.id
  fireEvent.pointerUp(tree)
  await act(() => new Promise(resolve => setTimeout(resolve)))
  return marked
}

/** Moves the file or folder as the main process does. */
function moveOnDisk(from: string, folder: string) {
  const [source, target] = [from, folder].map(path => path.replace(/^knowledge\/?/, ''))
  const place = [target, source.split('/').at(-1)].filter(Boolean).join('/')
  paths = paths.map(path => (`${path}/`.startsWith(`${source}/`) ? place + path.slice(source.length) : path))
  return {}
}

test.each([
  ['top.md', '旧稿', 'knowledge/top.md → knowledge/materials/旧稿'],
  ['top.md', 'a.txt', 'knowledge/top.md → knowledge/materials'],
  ['旧稿', undefined, 'knowledge/materials/旧稿 → knowledge'],
  ['a.txt', 'b.pdf', ''],
  ['top.md', undefined, ''],
  ['旧稿', '旧稿', ''],
  ['旧稿', 'a.txt', ''],
  ['品牌概述.md', '旧稿', ''],
])('%s dragged onto %s moves "%s" and stays selected', async (from, to, expected) => {
  const moves: string[] = []
  const move = (path: string, folder: string) => {
    moves.push(`${path} → ${folder}`)
    return moveOnDisk(path, folder)
  }
  fakeMain.handle({
    'knowledge:moveItem': ({ id, targetDirPath }) => move(id, targetDirPath),
    'knowledge:moveDirectory': ({ dirPath, targetDirPath }) => move(dirPath, targetDirPath),
  })
  await show()
  const marked = await drag(from, to)
  expect(moves.join()).toBe(expected)
  if (expected) expect(marked ?? 'knowledge').toBe(expected.split(' → ')[1])
  await waitFor(() => expect(selected()).toEqual(expected ? [from] : []))
  expect([vi.mocked(toast.error).mock.calls, screen.queryByRole('dialog')]).toEqual([[], null])
})

test('a name conflict asks what to do, and stays open until the choice has succeeded', async () => {
  const conflict = { conflict: true, targetPath: readKnowledgePath('materials/top.md') } as const
  fakeMain.handle({ 'knowledge:moveItem': () => conflict })
  await show()
  await drag('top.md', 'a.txt')
  expect(readScreen(await screen.findByRole('dialog'))).toEqual([
    '同名文件/目录冲突',
    '目标目录下已存在同名节点。您可以选择覆盖现有节点、保留两者（同名冲突的文件自动重命名），或者取消移动。',
    '[取消] [保留两者] [覆盖旧节点]',
  ])
  fakeMain.handle({ 'knowledge:moveItem': () => Promise.reject(new AppError('disk_full', '')) })
  fireEvent.click(screen.getByText('保留两者'))
  await waitFor(() => expect(toast.error).toHaveBeenCalledOnce())
  const overwrite = screen.getByText<HTMLButtonElement>('覆盖旧节点')
  await waitFor(() => expect(overwrite.disabled).toBe(false))
  fakeMain.handle({ 'knowledge:moveItem': ({ id, targetDirPath }) => moveOnDisk(id, targetDirPath) })
  fireEvent.click(overwrite)
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  expect(fakeMain.calls('knowledge:moveItem').map(move => move.conflictResolution)).toEqual([
    undefined,
    'keepBoth',
    'overwrite',
  ])
  await waitFor(() => expect(screen.getByLabelText('top.md').ariaLevel).toBe('2'))
})

test('a new document opens, and a new or renamed folder is selected and keeps its state', async () => {
  fakeMain.handle({
    'knowledge:create': ({ file_path }) => {
      paths.push(file_path!.replace('knowledge/', ''))
      return {} as KnowledgeItem
    },
    'knowledge:createDirectory': ({ dirPath }) => {
      paths.push(`${dirPath.replace('knowledge/', '')}/图.md`)
      return done
    },
    'knowledge:renameDirectory': ({ oldDirPath, newDirPath }) => {
      const [from, to] = [oldDirPath, newDirPath].map(path => path.replace('knowledge/', ''))
      paths = paths.map(path => path.replace(from, to))
      return done
    },
  })
  await show()
  fireEvent.click(screen.getByText('b.pdf'), { ctrlKey: true })
  fireEvent.click(screen.getByLabelText('新建文档'))
  await submitName('周报')
  const opened = { knowledgeViewMode: 'editor', knowledgeItemId: 'knowledge/materials/周报.md' }
  await waitFor(() => expect(store.getState()).toMatchObject(opened))
  expect(fakeMain.calls('knowledge:create')).toEqual([
    { brand_id: brandId, file_path: opened.knowledgeItemId, item_type: 'text', title: '周报' },
  ])

  await choose('旧稿', '新建子目录')
  await submitName('资料')
  await waitFor(() => expect(selected()).toEqual(['资料']))
  await choose('旧稿', '重命名')
  await submitName('新稿')
  await waitFor(() => expect(selected()).toEqual(['新稿']))
  await screen.findByText('资料')
  expect(paths).toContain('materials/新稿/资料/图.md')
  const [from, to] = ['knowledge/materials/旧稿', 'knowledge/materials/新稿']
  expect([fakeMain.calls('knowledge:createDirectory'), fakeMain.calls('knowledge:renameDirectory')]).toEqual([
    [{ brandId, dirPath: `${from}/资料` }],
    [{ brandId, oldDirPath: from, newDirPath: to }],
  ])
})

test('the keyboard selects ranges, closes folders, opens documents and leaves system entries alone', async () => {
  await show()
  screen.getByRole('tree').focus()
  for (const name of ['Home', 'ArrowDown']) key(name)
  for (const _ of [1, 2]) key('ArrowDown', { shiftKey: true })
  expect(selected()).toEqual(['旧稿', 'a.txt', 'b.pdf'])
  key('ArrowUp', { shiftKey: true })
  expect(selected()).toEqual(['旧稿', 'a.txt'])
  key('ArrowLeft')
  expect(selected()).toEqual(['原始物料与素材'])
  for (const name of ['F2', 'Delete']) key(name)
  key('ArrowLeft')
  expect([screen.queryByText('a.txt'), screen.queryByRole('textbox')]).toEqual([null, null])
  for (const name of ['End', 'Enter']) key(name)
  expect(store.getState()).toMatchObject({ knowledgeViewMode: 'editor', knowledgeItemId: 'knowledge/top.md' })
  key('Escape')
  expect([selected(), store.getState().knowledgeItemId]).toEqual([[], null])
})
