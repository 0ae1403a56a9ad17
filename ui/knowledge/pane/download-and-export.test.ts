// @vitest-environment jsdom
import { toast } from 'sonner'
import { expect, test, vi } from 'vitest'
import { AppError } from '../../../common/app-error'
import { readKnowledgePath } from '../../../common/knowledge-path'
import { fakeMain } from '../../testing-bridge'
import { itemOfPath } from '../item-of-path'

const { downloadDocument, exportDocument } = await import('./download-and-export')

vi.mock('sonner', () => ({ toast: { error: vi.fn(), success: vi.fn() } }))

const item = itemOfPath('6b8f0c1e-1111-4222-8333-444455556666', readKnowledgePath('价格.csv'))

test('a download waits for the save and tells where the file is, or why it is nowhere', async () => {
  let stored = 'old'
  const copied: string[] = []
  fakeMain.handle({
    'dialog:saveFile': ({ sourcePath, defaultName }) => {
      copied.push(`${sourcePath} ${defaultName} ${stored}`)
      return { canceled: false, filePath: `/${defaultName}` }
    },
  })
  await downloadDocument(item, async () => void (stored = 'new'))
  expect(copied).toEqual([`/brands/${item.brand_id}/knowledge/价格.csv 价格.csv new`])
  expect(toast.success).toHaveBeenLastCalledWith('已导出到 /价格.csv')

  fakeMain.handle({ 'dialog:saveFile': () => Promise.reject(new AppError('disk_full', '')) })
  await downloadDocument(item, async () => {})
  expect(toast.error).toHaveBeenLastCalledWith('下载失败', {
    description: '磁盘空间不足，请清理磁盘后重试',
  })
  vi.mocked(toast.error).mockClear()
})

test('nothing is downloaded or exported when the text on show could not be saved', async () => {
  const refuse = () => Promise.reject(new Error('The document is not saved'))
  await downloadDocument(item, refuse)
  await exportDocument(item, refuse, 'docx')
  expect(vi.mocked(toast.error).mock.calls.map(([title]) => title)).toEqual(['下载失败', '导出失败，请重试'])
  expect(fakeMain.calls('dialog:exportDocument')).toEqual([])
})

test('a failed export says that another program may have the file open', async () => {
  fakeMain.handle({
    'dialog:exportDocument': () => {
      throw new AppError('io_error', '', { type: 'in_use' })
    },
  })
  await exportDocument(item, async () => '正文', 'docx')
  expect(toast.error).toHaveBeenLastCalledWith('导出失败，请重试', {
    description: '文件可能正被其他程序使用，请关闭该程序后重试',
  })
})

test('an export tells how many pictures are missing', async () => {
  const saved = {
    canceled: false,
    filePath: '/a.pdf',
    byteSize: 1,
    durationMs: 1,
    missingPictures: 2,
  } as const
  fakeMain.handle({ 'dialog:exportDocument': () => saved })
  await exportDocument(item, async () => '正文', 'pdf')
  expect(toast.success).toHaveBeenCalledWith('已导出到 /a.pdf', {
    description: '有 2 张图片未能载入，文件里没有它们',
  })
})
