// @vitest-environment jsdom
import { act, cleanup, fireEvent, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import type { Brand } from '../../common/schemas/brands'
import type { TrackablePlatform } from '../../common/schemas/platforms'
import { fakeMain } from '../testing-bridge'
import { readScreen, renderScreen } from '../testing-screen'

const logout = vi.fn(async () => {})
vi.mock('../sign-in/auth-provider', () => ({
  useAuth: () => ({ user: { id: 'a', name: '林晚舟' }, logout }),
}))

const { Toaster } = await import('../kit/toaster')
const { isBrandClaimDismissed } = await import('../brands/claim-dismissal')
const { NoBrandView } = await import('./no-brand-view')
const { UnsentInput } = await import('../unsent-input')
const { useWorkspaceStore } = await import('../workspace-store')

const onBrandCreated = vi.fn()
const brand = { id: crypto.randomUUID(), name: '栗野' } as Brand
const diagnosed = {
  brand_id: brand.id,
  brand_name: '栗野',
  website_url: 'https://liye.example',
  status: 'pending_claim',
}

beforeEach(() => {
  vi.clearAllMocks()
  localStorage.clear()
  fakeMain.handle({
    'platforms:listTrackable': () => [{ code: 'practice', isAvailable: true } as TrackablePlatform],
    'brands:create': () => brand,
  })
})
afterEach(cleanup)

const show = async (
  offer: Parameters<typeof NoBrandView>[0]['offer'],
  options?: Parameters<typeof renderScreen>[1],
) => {
  renderScreen(
    <>
      <NoBrandView offer={offer} onBrandCreated={onBrandCreated} />
      <Toaster />
    </>,
    options,
  )
  await act(async () => {})
}
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))
const dialog = () => screen.queryByRole('dialog')
const nameField = () => screen.getByRole<HTMLInputElement>('textbox', { name: /名称/ })

test('a user without a brand can create one or sign out', async () => {
  await show('nothing')
  expect(readScreen()).toEqual([
    '开始管理你的品牌',
    '添加品牌信息，开启 AI 驱动的 GEO 分析与优化',
    '[新建品牌] 林晚舟 [退出登录]',
  ])
  press('退出登录')
  press('退出登录')
  expect(logout).toHaveBeenCalledOnce()
  press('新建品牌')
  await screen.findByText('先试用练习品牌「禾烛」')
  expect(readScreen(dialog()!)).toEqual([
    '新建品牌',
    '上传品牌资料，即刻开始诊断',
    '[关闭]',
    '[上传 Logo] [品牌名称（必填）]',
    '建议上传正方形 PNG、JPG 格式，大小不超过 3MB 0/50',
    '分析自己的品牌需要 AI 平台的密钥。还没有？ [先试用练习品牌「禾烛」] [填写密钥]',
    '品牌网页与社交链接 [输入网页或社交链接 输入或粘贴链接，按 Enter 确认]',
    '品牌白皮书与素材文件',
    '[点击浏览或拖拽文件到此处上传 支持 DOCX、Markdown、TXT 等文本文件]',
    '关于品牌诊断：提供越丰富的品牌足迹和物料，诊断结果越精准',
    '[取消] [新建品牌 disabled]',
  ])
})

test('a new brand needs a name, and a failure keeps what was entered', async () => {
  await show('new-brand')
  const create = () => screen.getByRole<HTMLButtonElement>('button', { name: '新建品牌' })
  expect(create().disabled).toBe(true)
  fireEvent.click(await screen.findByRole('button', { name: '先试用练习品牌「禾烛」' }))
  expect([nameField().value, create().disabled]).toEqual(['禾烛', false])
  fireEvent.change(nameField(), { target: { value: ' 栗野 ' } })
  const address = screen.getByRole('textbox', { name: /链接/ })
  fireEvent.change(address, { target: { value: 'liye.example' } })

  fakeMain.handle({ 'brands:create': () => Promise.reject(new AppError('conflict', '同名品牌已存在')) })
  press('新建品牌')
  await waitFor(() => expect(create().disabled).toBe(false))
  expect([nameField().value, onBrandCreated.mock.calls]).toEqual([' 栗野 ', []])

  fakeMain.handle({ 'brands:create': () => brand })
  press('新建品牌')
  await waitFor(() => expect(onBrandCreated.mock.calls).toEqual([[brand]]))
  expect(fakeMain.calls('brands:create')[1]).toEqual({
    name: '栗野',
    website_urls: ['https://liye.example'],
    material: { filePaths: [] },
  })
  expect(dialog()).toBeNull()
  press('新建品牌')
  expect(nameField().value).toBe('')
})

test('a file that was chosen before a restart must be chosen again', async () => {
  const file = { path: '/报告.md', name: '报告.md', size: 1 }
  const unsentInput = new UnsentInput('')
  unsentInput.set('new_brand.name', { value: '栗野', opened: '' })
  unsentInput.set('new_brand.files', { value: [file], opened: [] })
  fakeMain.handle({ 'dialog:openFiles': () => [file], 'unsent-input:write': () => {} })
  await show('new-brand', { unsentInput })
  press('新建品牌')
  await screen.findByText('请重新选择文件「报告.md」，或将它移除')
  fireEvent.click(screen.getByText('点击浏览或拖拽文件到此处上传'))
  await screen.findByText('1B')
  press('新建品牌')
  await waitFor(() => expect(onBrandCreated).toHaveBeenCalledOnce())
  expect(fakeMain.calls('brands:create')).toEqual([{ name: '栗野', material: { filePaths: [file.path] } }])
})

test('a brand whose dialog was closed is offered, unless it has been opened or deleted already', async () => {
  let finish = () => {}
  fakeMain.handle({
    'brands:create': ({ name }) =>
      new Promise(resolve => {
        const status = name === '归山' ? 'archived' : 'active'
        finish = () => resolve({ ...brand, id: name, name, status })
      }),
  })
  await show('nothing')
  useWorkspaceStore.getState().setCurrentBrand({ ...brand, id: '栗野' })
  for (const name of ['栗野', '归山', '砚光']) {
    press('新建品牌')
    fireEvent.change(nameField(), { target: { value: name } })
    fireEvent.submit(nameField().form!)
    await waitFor(() =>
      expect(fakeMain.calls('brands:create').at(-1)).toEqual({ name, material: { filePaths: [] } }),
    )
    press('取消')
    await waitFor(() => expect(dialog()).toBeNull())
    await act(async () => finish())
  }
  await screen.findByText('品牌「砚光」已创建')
  expect(screen.queryAllByText(/已创建/)).toHaveLength(1)
  expect(onBrandCreated).not.toHaveBeenCalled()
  press('打开')
  expect(onBrandCreated.mock.calls).toMatchObject([[{ name: '砚光' }]])
})

test('a brand from the web site is created as it is; when that fails, it is offered again next time', async () => {
  let fail = () => {}
  const creation = new Promise<never>((_, reject) => (fail = () => reject(new AppError('internal', ''))))
  fakeMain.handle({ 'brands:create': () => creation })
  await show(diagnosed)
  expect(readScreen(dialog()!)).toEqual([
    '发现您的品牌',
    '[关闭]',
    '我们找到了您在官网诊断过的品牌「 栗野 」。立即创建，即可在 App 中继续它的 GEO 分析与优化，无需重新填写。',
    '官网：https://liye.example',
    '[稍后再说] [创建品牌]',
  ])
  press('创建品牌')
  fireEvent.keyDown(dialog()!, { key: 'Escape' })
  expect(readScreen(dialog()!).at(-1)).toBe('[稍后再说 disabled] [创建中... disabled busy]')
  fail()
  await screen.findByText('品牌创建失败，请稍后重试')
  expect([dialog(), isBrandClaimDismissed('a')]).toEqual([null, false])
  cleanup()

  await show(diagnosed)
  press('稍后再说')
  expect([dialog(), isBrandClaimDismissed('a'), isBrandClaimDismissed('b')]).toEqual([null, true, false])
})
