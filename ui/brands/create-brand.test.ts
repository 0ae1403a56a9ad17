import { beforeEach, expect, test, vi } from 'vitest'

const toast = vi.hoisted(() => ({ error: vi.fn() }))
vi.mock('sonner', () => ({ toast }))
const { importBatch, saveLogo } = vi.hoisted(() => {
  const methods = { importBatch: vi.fn(), saveLogo: vi.fn() }
  Object.assign(globalThis, {
    velmoraSettings: { serviceUrl: 'http://service.example' },
    electronAPI: {
      brands: { create: async () => ({ data: { id: 'b1' } }), saveLogo: methods.saveLogo },
      knowledge: { importBatch: methods.importBatch },
      tracking: { track: async () => ({}) },
    },
  })
  return methods
})
const { createBrand } = await import('./create-brand')

const brand = {
  name: '栗野露营',
  logo: 'data:image/png;base64,AA==',
  links: [],
  files: [{ path: '/home/a.pdf', name: 'a.pdf', size: 1 }],
}
beforeEach(() => {
  vi.clearAllMocks()
  saveLogo.mockResolvedValue({ data: undefined })
  for (const method of ['debug', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
})

test('every file that the knowledge base refuses is named with the reason', async () => {
  const failed = (identifier: string, code: string, details?: object) => ({
    identifier,
    error: { code, message: '', details },
  })
  importBatch.mockResolvedValue({
    data: {
      failedTasks: [
        failed('扫描.pdf', 'parse_failed', { type: 'scanned_pdf' }),
        failed('手册.pdf', 'file_too_large', { limitMB: 20 }),
        failed('报价.pdf', 'parse_failed', { type: 'scanned_pdf' }),
      ],
    },
  })
  await createBrand(brand)
  expect(toast.error.mock.calls).toEqual([
    ['目前暂不支持扫描件', { description: '扫描.pdf、报价.pdf' }],
    ['文件大小超过限制，请选择小于 20MB 的文件', { description: '手册.pdf' }],
  ])
})

test('the brand stands without its logo and files', async () => {
  saveLogo.mockResolvedValue({ error: { code: 'io_error', message: '' } })
  importBatch.mockRejectedValue(new Error('No handler'))
  expect(await createBrand(brand)).toEqual({ id: 'b1' })
  const shown = toast.error.mock.calls.map(([title]) => title)
  expect(shown).toEqual([expect.any(String), 'Logo 保存失败', '部分物料文件上传失败'])
})
