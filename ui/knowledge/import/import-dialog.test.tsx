// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { toast } from 'sonner'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../../common/app-error'
import { readKnowledgePath } from '../../../common/knowledge-path'
import type { ImportBatchResult } from '../../../common/knowledge-records'
import type { KnowledgeItem } from '../../../common/schemas/knowledge-items'
import { fakeMain } from '../../testing-bridge'
import { readScreen } from '../../testing-screen'

const { ImportDialog } = await import('./import-dialog')
const { tellOfUnfinishedImports } = await import('./import-notices')
const { Toaster } = await import('../../kit/toaster')
const { TooltipProvider } = await import('../../kit/tooltip')
const { UnsavedFilesGuard } = await import('../../viewers/editing/unsaved-files-guard')

for (const kind of ['success', 'error', 'warning'] as const) vi.spyOn(toast, kind)

const props = {
  brandId: crypto.randomUUID(),
  targetDirPath: readKnowledgePath('products'),
  onOpenChange: vi.fn(),
  onImportComplete: vi.fn(),
  onBatchImportComplete: vi.fn(),
}
let view: ReturnType<typeof render>
const setOpen = (open: boolean) => view.rerender(<ImportDialog {...props} open={open} />)

beforeEach(() => {
  vi.clearAllMocks()
  view = render(<ImportDialog {...props} open />, { wrapper: TooltipProvider })
})
afterEach(cleanup)

async function startBatch(...names: string[]) {
  fakeMain.handle({ 'dialog:openFiles': () => names.map(name => ({ path: `/${name}`, name, size: 1 })) })
  fireEvent.click(screen.getByText('选择多个文件'))
  await screen.findByText(`已选择 ${names.length} 个文件`)
  fireEvent.click(await screen.findByText('开始导入'))
}

test('a failed request fails every file, and removing the rows leads back to the picker', async () => {
  fakeMain.handle({ 'knowledge:importBatch': () => Promise.reject(new AppError('internal', 'broken')) })
  await startBatch('a.md', 'b.md')
  await screen.findByText('导入完成：0 个成功，2 个失败')
  expect(readScreen(screen.getByRole('dialog')).slice(4)).toEqual([
    '导入完成：0 个成功，2 个失败',
    'a.md: 操作失败，请稍后重试',
    'b.md: 操作失败，请稍后重试',
    'a.md 1B [移除文件 a.md]',
    'b.md 1B [移除文件 b.md]',
    '导入到：产品信息',
    '[关闭]',
  ])
  fireEvent.click(screen.getByLabelText(/a\.md/))
  screen.getByText('导入完成：0 个成功，1 个失败')
  screen.getByText('b.md: 操作失败，请稍后重试')
  fireEvent.click(screen.getByLabelText(/b\.md/))
  screen.getByText('支持格式：MD, TXT, DOCX, PDF')
  expect(props.onBatchImportComplete).not.toHaveBeenCalled()
})

test.each([
  {
    when: 'its dialog was closed',
    leave: () => setOpen(false),
    opened: [{ id: 'knowledge/products/a_1.pdf' }],
  },
  { when: 'the next import was begun', leave: () => [false, true].forEach(setOpen), opened: [] },
  { when: 'the tab was left', leave: () => view.unmount(), opened: [] },
])('a batch that ends after $when tells its outcome in a toast', async ({ leave, opened }) => {
  let reply = (_: ImportBatchResult) => {}
  fakeMain.handle({ 'knowledge:importBatch': () => new Promise(resolve => (reply = resolve)) })
  await startBatch('a.pdf')
  await screen.findByText('导入中...')
  expect(screen.getByLabelText<HTMLButtonElement>('关闭').disabled).toBe(true)
  const backdrop = document.querySelector('.motion-backdrop')!
  for (const fire of [fireEvent.pointerDown, fireEvent.mouseDown, fireEvent.click]) fire(backdrop)
  await new Promise(resolve => setTimeout(resolve))
  expect(props.onOpenChange).not.toHaveBeenCalled()
  leave()
  expect(screen.queryByText('a.pdf')).toBeNull()
  const results = [
    {
      fileName: 'a.pdf',
      status: 'success' as const,
      itemId: readKnowledgePath('products/_parsed_a_1.pdf.md'),
    },
  ]
  reply({ results, succeededTasks: results, failedTasks: [] })
  await waitFor(() => expect(toast.success).toHaveBeenCalledWith('导入完成：1 个成功，0 个失败'))
  expect(props.onImportComplete.mock.calls.flat()).toEqual(opened)
})

test('a batch that ends after its dialog was closed names the files that failed', async () => {
  let reply = (_: ImportBatchResult) => {}
  fakeMain.handle({ 'knowledge:importBatch': () => new Promise(resolve => (reply = resolve)) })
  await startBatch('a.pdf', 'b.pdf')
  await screen.findByText('导入中...')
  setOpen(false)
  const error = { code: 'too_complex', message: '' }
  const failedTasks = [{ identifier: 'b.pdf', error, context: { filePath: '/b.pdf' } }]
  reply({ results: [], succeededTasks: [], failedTasks })
  await waitFor(() =>
    expect(toast.warning).toHaveBeenCalledWith(
      '导入完成：1 个成功，1 个失败',
      expect.objectContaining({ description: 'b.pdf: 内容过大或过于复杂，无法处理，请拆分后重试' }),
    ),
  )
})

test('a start names the files that the last run has not imported, and imports them on request', async () => {
  const results = [{ fileName: 'a.pdf', status: 'success' as const, itemId: readKnowledgePath('a.pdf') }]
  fakeMain.handle({
    'knowledge:listUnfinishedImports': () => [{ id: 'batch', fileNames: ['a.pdf', 'b.pdf'] }],
    'knowledge:resumeImport': () => ({ results, succeededTasks: results, failedTasks: [] }),
  })
  render(<Toaster />)
  tellOfUnfinishedImports()
  await screen.findByText('上次有 2 个文件没有导入')
  screen.getByText(/a\.pdf\s+b\.pdf/)
  fireEvent.click(screen.getByText('继续导入'))
  await screen.findByText('导入完成：1 个成功，0 个失败')
  expect(fakeMain.calls('knowledge:resumeImport')).toEqual([{ id: 'batch' }])
})

test('a window that closes while files are imported asks first, and no longer when they are stored', async () => {
  const replies: string[] = []
  let reply = (_: ImportBatchResult) => {}
  fakeMain.handle({
    'knowledge:importBatch': () => new Promise(resolve => (reply = resolve)),
    'window:setUnsavedText': ({ isUnsaved }) => void replies.push(isUnsaved ? 'hold' : 'let go'),
    'window:acceptCloseRequest': () => {},
    'window:cancelClose': () => void replies.push('stay'),
    'window:confirmClose': () => void replies.push('close'),
  })
  render(<UnsavedFilesGuard />)
  await startBatch('a.pdf')
  setOpen(false)
  for (const answer of ['继续导入', '仍然关闭']) {
    await waitFor(() => expect(replies).toContain('hold'))
    fakeMain.send('window:close-request', undefined)
    fireEvent.click(await screen.findByText(answer))
    await waitFor(() => expect(screen.queryByText(answer)).toBeNull())
  }
  fakeMain.send('window:close-request', undefined)
  await screen.findByText('仍然关闭')
  reply({ results: [], succeededTasks: [], failedTasks: [] })
  await waitFor(() => expect(replies).toEqual(['let go', 'hold', 'stay', 'close', 'let go', 'stay']))
  await waitFor(() => expect(screen.queryByText('仍然关闭')).toBeNull())
})

test('an address is checked and completed, stays after a failure, and is gone at the next opening', async () => {
  fakeMain.handle({ 'knowledge:importUrl': () => Promise.reject(new AppError('timeout', 'slow')) })
  const tab = screen.getByRole('tab', { name: '导入网页' })
  fireEvent.mouseDown(tab)
  fireEvent.click(tab)
  const field = () => screen.getByLabelText<HTMLInputElement>('输入网页 URL')
  expect(document.activeElement).toBe(field())
  function enter(value: string) {
    fireEvent.change(field(), { target: { value } })
    fireEvent.keyDown(field(), { key: 'Enter' })
  }
  enter('官网')
  screen.getByText('请输入有效的 URL')
  enter(' a.example/x ')
  await screen.findByText('操作超时', { selector: '[role=alert]' })
  expect(fakeMain.calls('knowledge:importUrl')).toEqual([
    {
      brandId: props.brandId,
      requestId: expect.any(String),
      url: 'https://a.example/x',
      targetDirPath: 'knowledge/products',
    },
  ])
  const page = () => readScreen(screen.getByRole('tabpanel'))
  expect(page()).toEqual(['[输入网页 URL https://a.example/x invalid] [导入网页]', '操作超时'])
  fakeMain.handle({ 'knowledge:importUrl': () => ({ id: readKnowledgePath('x.md') }) as KnowledgeItem })
  enter('a.example/y')
  await screen.findByText('导入成功')
  expect(page()).toEqual(['[输入网页 URL https://a.example/y] [导入网页]', '导入成功'])
  expect(props.onImportComplete.mock.calls).toEqual([[{ id: 'knowledge/x.md' }]])

  let reply = (_: KnowledgeItem) => {}
  fakeMain.handle({
    'knowledge:importUrl': () => new Promise(resolve => (reply = resolve)),
    'knowledge:cancelImportUrl': () => {},
  })
  setOpen(false)
  setOpen(true)
  expect(page()).toEqual(['[输入网页 URL] [导入网页 disabled]'])
  enter('a.example/z')
  await waitFor(() => expect(fakeMain.calls('knowledge:importUrl')).toHaveLength(3))
  expect(page()).toEqual(['[输入网页 URL https://a.example/z disabled] [导入网页 disabled busy]'])
  setOpen(false)
  expect(fakeMain.calls('knowledge:cancelImportUrl')).toEqual([
    { requestId: fakeMain.calls('knowledge:importUrl')[2].requestId },
  ])
  await act(async () => reply({ id: readKnowledgePath('z.md') } as KnowledgeItem))
  expect(props.onImportComplete).toHaveBeenCalledOnce()
})
