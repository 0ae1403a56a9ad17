// @vitest-environment jsdom
import { act, fireEvent, screen } from '@testing-library/react'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import { readKnowledgePath } from '../../common/knowledge-path'
import type { KnowledgeTreeItem } from '../../common/knowledge-records'
import type { KnowledgeItem } from '../../common/schemas/knowledge-items'
import { after, brandId, dialog, elapse, fakeMain, press, show, shownErrors } from '../insights/testing'
import { usePublishFlowStore } from '../publishing/publish-flow-store'
import { findDeadButtons } from '../testing-dead-buttons'
import { readScreen } from '../testing-screen'
import type { FileView } from '../viewers/file-view'
import { useWorkspaceStore } from '../workspace-store'

const { prepareArticle } = await import('../publishing/prepare-article')
const { KnowledgeBaseManager } = await import('./knowledge-base-manager')

/** Stands in for the Markdown editor, which needs a real browser. */
vi.mock('../viewers/file-view', () => ({
  FileView: (({ file, revision, onChange }) => (
    <textarea
      key={revision}
      aria-label="正文"
      defaultValue={file.content as string}
      onChange={event => onChange(event.target.value)}
    />
  )) as typeof FileView,
}))

let files: Record<string, string>
const nameOf = (path: string) => path.split('/').at(-1)!

function deleteOnDisk({ id }: { id: string }) {
  delete files[nameOf(id)]
  return { success: true } as const
}

function writeOnDisk({ path, content }: { path: string; content: string }) {
  files[nameOf(path)] = content
  return { success: true } as const
}

beforeEach(() => {
  localStorage.clear()
  files = { 'a.md': '旧稿', 'b.pdf': '' }
  fakeMain.handle({
    'knowledge:getTree': () =>
      Object.keys(files).map(name => {
        const path = readKnowledgePath(name)
        const item = { id: path, file_path: path, brand_id: brandId } as KnowledgeTreeItem
        return { id: path, path, name, kind: 'file', item }
      }),
    'knowledge:syncFileChange': () => ({ success: true }),
    'knowledge:delete': deleteOnDisk,
    'localfiles:readText': ({ path }) => files[nameOf(path)],
    'localfiles:getUrl': () => 'blob:pdf',
    'localfiles:readInfo': () => ({ mtime: '2025-01-01T00:00:00Z' }) as never,
    'localfiles:writeText': writeOnDisk,
  })
})

const open = async (name: string) => {
  await show(<KnowledgeBaseManager brandId={brandId} />)
  fireEvent.click(screen.getByText(name))
  await elapse()
}
const pane = () => readScreen(screen.getByRole('button', { name: '返回' }).closest('header')!.parentElement!)
const type = (value: string) => fireEvent.change(screen.getByLabelText('正文'), { target: { value } })
const openMenu = async (name: string) => {
  fireEvent.keyDown(screen.getByRole('button', { name }), { key: 'Enter' })
  await elapse()
}

test('what was typed is in the file before it is exported or published, and nothing goes on without it', async () => {
  await open('a.md')
  expect(pane()).toEqual(['[返回]', 'a', '[下载] [删除] [发布]', '[正文 旧稿]', '已保存'])
  type('新稿')
  await press('button', '发布')
  expect([files['a.md'], usePublishFlowStore.getState().source]).toMatchObject([
    '新稿',
    { knowledgeFile: { brandId, filePath: 'knowledge/a.md' } },
  ])
  type('发布前的更改')
  await act(() => usePublishFlowStore.getState().source!.onFlushSave!())
  expect(files['a.md']).toBe('发布前的更改')
  files['a.md'] = 'Agent 又改了一稿'
  expect(await prepareArticle(usePublishFlowStore.getState().source!)).toMatchObject({
    articleContent: 'Agent 又改了一稿',
  })

  type('更新')
  fakeMain.handle({ 'dialog:exportDocument': () => ({ canceled: true, durationMs: 1 }) as const })
  await openMenu('下载')
  expect(readScreen(screen.getByRole('menu'))).toEqual(['[Markdown (.md)]', '[Word (.docx)]', '[PDF (.pdf)]'])
  await press('menuitem', /PDF/)
  expect(fakeMain.calls('dialog:exportDocument')).toEqual([
    { brandId, fileName: 'a', format: 'pdf', markdown: '更新', title: 'a' },
  ])

  usePublishFlowStore.setState({ source: undefined })
  fakeMain.handle({ 'localfiles:writeText': () => Promise.reject(new AppError('disk_full', '')) })
  type('未保存')
  await press('button', '发布')
  expect([shownErrors(), usePublishFlowStore.getState().source]).toEqual([['无法发布'], undefined])
  fakeMain.handle({
    'localfiles:writeText': writeOnDisk,
    'localfiles:readText': () => Promise.reject(new AppError('io_error', '')),
  })
  await press('button', '发布')
  expect([shownErrors().length, usePublishFlowStore.getState().source]).toEqual([2, undefined])
  fakeMain.handle({ 'localfiles:readText': ({ path }) => files[nameOf(path)] })
  await press('button', '发布')
  expect([files['a.md'], !!usePublishFlowStore.getState().source]).toEqual(['未保存', true])
})

test('a deletion is asked for, can fail and be repeated, and leads back to the list', async () => {
  await open('b.pdf')
  expect(pane()).toEqual(['[返回]', 'b', '[下载] [删除] [发布 disabled]', '[正文 blob:pdf]'])
  await press('button', '删除')
  expect(readScreen(dialog())).toEqual([
    '删除',
    '确定删除？导入时提取的文字也会一并删除，删除后无法恢复。',
    'b.pdf',
    '[取消] [删除]',
  ])
  await press('button', '取消', dialog())
  expect([screen.queryByRole('dialog'), 'b.pdf' in files]).toEqual([null, true])

  const remove = async () => {
    await press('button', '删除', dialog())
    await elapse()
  }
  await press('button', '删除')
  fakeMain.handle({ 'knowledge:delete': () => Promise.reject(new AppError('io_error', '')) })
  await remove()
  expect([shownErrors(), readScreen(dialog()).at(-1)]).toEqual([
    ['删除文件失败，请稍后重试'],
    '[取消] [删除]',
  ])
  fakeMain.handle({ 'knowledge:delete': deleteOnDisk })
  await remove()
  expect([readScreen().slice(2), files]).toEqual([['[a.md [更多操作]]'], { 'a.md': '旧稿' }])
})

test.each(['删除', '重命名', '发布'])(
  '%s in the list waits until the last edit is in the file',
  async entry => {
    const steps: string[] = []
    fakeMain.handle({
      'localfiles:writeText': async edit => {
        await after(1000, undefined)
        steps.push(edit.content)
        return writeOnDisk(edit)
      },
      'knowledge:delete': item => {
        steps.push('删除')
        return deleteOnDisk(item)
      },
      'knowledge:renameItem': () => {
        steps.push('重命名')
        return {} as KnowledgeItem
      },
    })
    onTestFinished(usePublishFlowStore.subscribe(() => void steps.push('发布')))
    await open('a.md')
    type('新稿')
    await press('button', '返回')
    fireEvent.contextMenu(screen.getByText('a.md'))
    await press('menuitem', entry)
    if (entry === '删除') await press('button', '删除', dialog())
    if (entry === '重命名') {
      fireEvent.change(screen.getByLabelText('文档名称'), { target: { value: 'b' } })
      fireEvent.keyDown(screen.getByLabelText('文档名称'), { key: 'Enter' })
    }
    await elapse(1000)
    expect(steps).toEqual(['新稿', entry])
    expect([shownErrors(), screen.queryByRole('dialog')]).toEqual([[], null])
  },
)

test('a document whose last edit could not be saved is not published from the list', async () => {
  fakeMain.handle({ 'localfiles:writeText': () => Promise.reject(new AppError('disk_full', '')) })
  await open('a.md')
  type('新稿')
  await press('button', '返回')
  usePublishFlowStore.setState({ source: undefined })
  fireEvent.contextMenu(screen.getByText('a.md'))
  await press('menuitem', '发布')
  expect([shownErrors().at(-1), usePublishFlowStore.getState().source]).toEqual(['无法发布', undefined])
})

test('an open document shows what another program writes, and back leads to where it was opened', async () => {
  await open('a.md')
  files['a.md'] = '程序'
  act(() =>
    fakeMain.send('brand-files:changed', { brandId, eventType: 'change', filename: 'knowledge/a.md' }),
  )
  await elapse()
  expect(screen.getByLabelText<HTMLTextAreaElement>('正文').value).toBe('程序')
  act(() => useWorkspaceStore.setState({ searchHistoryActive: true }))
  await press('button', '返回')
  screen.getByRole('region', { name: '搜索' })
  await press('button', '返回')
  expect(readScreen()[0]).toBe('文档目录')
  fireEvent.click(screen.getByText('a.md'))
  await elapse()
  await press('button', '返回')
  expect(screen.queryByRole('region', { name: '搜索' })).toBeNull()
})

test.each([
  ['not_found', '文件不存在，可能已被删除或移动'],
  ['io_error', '请检查文件是否可以访问'],
] as const)('a document that cannot be read (%s) says why, and can be tried again', async (code, reason) => {
  fakeMain.handle({ 'localfiles:readText': () => Promise.reject(new AppError(code, '')) })
  await open('a.md')
  expect(pane().join(' ')).toContain(`无法读取此文件 ${reason} [重试]`)
  fakeMain.handle({ 'localfiles:readText': () => '旧稿' })
  await press('button', '重试')
  expect(pane()).toContain('[正文 旧稿]')
})

test('an empty tree says so, and a right-click offers to begin', async () => {
  files = {}
  await show(<KnowledgeBaseManager brandId={brandId} />)
  fireEvent.contextMenu(screen.getByText('目录为空'))
  await elapse()
  expect(readScreen(screen.getByRole('menu'))).toEqual([
    '[新建文档]',
    '[新建子目录]',
    '[添加至对话 disabled]',
  ])
})

test('files are imported into the materials unless a folder is selected, and the result is shown', async () => {
  await open('a.md')
  await press('button', '返回')
  await press('button', '上传文件')
  fakeMain.handle({
    'dialog:openFiles': () => [{ path: '/c.pdf', name: 'c.pdf', size: 1_572_864 }],
    'knowledge:importBatch': () => {
      files['c.pdf'] = ''
      const results = [
        { fileName: 'c.pdf', status: 'success' as const, itemId: readKnowledgePath('_parsed_c.pdf.md') },
      ]
      return { results, succeededTasks: results, failedTasks: [] }
    },
  })
  await press('button', /选择多个文件/)
  expect(readScreen(dialog())).toEqual([
    '导入知识',
    '上传品牌原始物料，为 AI 洞察和任务执行提供支撑信源',
    '[关闭]',
    '[上传文件 selected] [导入网页] 已选择 1 个文件 [选择多个文件]',
    'c.pdf 1.5MB [移除文件 c.pdf]',
    '导入到：原始物料与素材',
    '[取消] [开始导入]',
  ])
  await press('button', '开始导入')
  await elapse()
  expect(fakeMain.calls('knowledge:importBatch')).toEqual([
    { brandId, filePaths: ['/c.pdf'], targetDirPath: 'knowledge/materials' },
  ])
  expect([pane()[1], screen.queryByRole('dialog')]).toEqual(['c', null])
})

test('the end of an import does not close the document that was opened meanwhile', async () => {
  await show(<KnowledgeBaseManager brandId={brandId} />)
  await press('button', '上传文件')
  fakeMain.handle({
    'dialog:openFiles': () => ['c.md', 'd.md'].map(name => ({ path: name, name, size: 1 })),
    'knowledge:importBatch': () => after(1000, { results: [], succeededTasks: [], failedTasks: [] }),
  })
  await press('button', /选择多个文件/)
  await press('button', '开始导入')
  fireEvent.keyDown(dialog(), { key: 'Escape' })
  await elapse()
  fireEvent.click(screen.getByText('a.md'))
  await elapse()
  await elapse(2000)
  expect(pane()).toContain('[正文 旧稿]')
})

test.each([
  ['the document', []],
  ['the import', ['返回', '上传文件']],
  // There is no open folder to close, and no search to repeat or clear.
  ['the tree', ['返回'], '[全部折叠]'],
  ['the search', ['返回', '搜索'], '[刷新]', '[清除搜索结果]'],
])('every button of %s does something', async (_, names, ...exceptions) => {
  const enter = async () => {
    await open('a.md')
    for (const name of names) await press('button', name)
  }
  expect(await findDeadButtons(enter)).toEqual(exceptions)
})
