import { beforeEach, expect, test, vi } from 'vitest'
import type { Brand } from '../../common/schemas/brands'
import type { TrackablePlatform } from '../../common/schemas/platforms'
import { fakeMain } from '../testing-bridge'

const toast = vi.hoisted(() => ({ error: vi.fn() }))
vi.mock('sonner', () => ({ toast }))
const { createBrand, tellOfMissingMaterial } = await import('./create-brand')
const { brandsApi } = await import('./brands-api')

const created = { id: '6b8f0c1e-1111-4222-8333-444455556666' } as Brand
const brand = {
  name: '栗野露营',
  logo: 'data:image/png;base64,AA==',
  links: [],
  files: [{ path: '/home/a.pdf', name: 'a.pdf', size: 1 }],
}
beforeEach(() => {
  vi.clearAllMocks()
  fakeMain.handle({ 'brands:create': () => created })
})

test('missing material is listed with the reason', () => {
  const failed = (identifier: string, code: string, details?: Record<string, unknown>) => ({
    identifier,
    error: { code, message: '', details },
    context: { filePath: '' },
  })
  const failedFiles = [
    failed('扫描.pdf', 'parse_failed', { type: 'scanned_pdf' }),
    failed('手册.pdf', 'file_too_large', { limitMB: 20 }),
    failed('报价.pdf', 'parse_failed', { type: 'scanned_pdf' }),
  ]
  tellOfMissingMaterial({ isImporting: false, failedFiles, hasLogoFailed: true })
  expect(toast.error.mock.calls).toMatchObject([
    ['Logo 保存失败', {}],
    ['目前暂不支持扫描件', { description: '扫描.pdf、报价.pdf' }],
    ['文件大小超过限制，请选择小于 20MB 的文件', { description: '手册.pdf' }],
  ])
})

test('a new brand gets everything that was entered, and a file that was chosen twice is imported once', async () => {
  const links = ['https://liye.example']
  await createBrand({ ...brand, links, files: [...brand.files, ...brand.files] })
  expect(fakeMain.calls('brands:create')).toEqual([
    { name: brand.name, website_urls: links, material: { logo: brand.logo, filePaths: ['/home/a.pdf'] } },
  ])
})

test.each([
  ['禾烛', true, ['practice']],
  ['禾烛', false, undefined],
  ['栗野露营', true, undefined],
])(
  'with the name %s and practice available: %s, the tracked platforms are %j',
  async (name, isAvailable, tracked) => {
    fakeMain.handle({
      'platforms:listTrackable': () => [{ code: 'practice', isAvailable } as TrackablePlatform],
    })
    await createBrand({ name, links: [], files: [] })
    expect(fakeMain.calls('brands:create')[0].enabled_platforms).toEqual(tracked)
  },
)

test.each([
  ['www.liye.example/home', ['https://www.liye.example/home']],
  ['暂无官网', []],
])('a brand diagnosed on the web site with the address %s is created with %j', async (website_url, urls) => {
  await brandsApi.claim({
    brand_id: created.id,
    brand_name: '栗野露营',
    status: 'pending_claim',
    website_url,
  })
  expect(fakeMain.calls('brands:create')[0].website_urls ?? []).toEqual(urls)
})
