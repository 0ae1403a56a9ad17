// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { toast } from 'sonner'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import type { Brand } from '../../common/schemas/brands'
import type { Competitor } from '../../common/schemas/competitors'
import type { AiPlatform } from '../../common/schemas/platforms'
import type { Product } from '../../common/schemas/products'
import type { Question } from '../../common/schemas/questions'
import { Dialog, DialogTitle } from '../kit/dialog'
import { fakeMain } from '../testing-bridge'
import { readScreen, renderScreen } from '../testing-screen'

for (const kind of ['success', 'error', 'warning'] as const) vi.spyOn(toast, kind)

const { BrandConfig } = await import('./brand-config')
const { UnsentInput } = await import('../unsent-input')

const [brandId, otherBrandId] = [crypto.randomUUID(), crypto.randomUUID()]
let brand: Brand
let products: Product[]
let questions: Question[]

const product = (id: string) => ({ id, name: id, keywords: ['护眼'], description: '台灯' }) as Product
const question = (id: string, fields: Partial<Question> = {}) =>
  ({ id, product_id: null, question_content: id, question_type: 0, source_type: 1, ...fields }) as Question
const platform = (code: string) =>
  ({ code, name: code, isAvailable: !['deepseek', 'wenxin'].includes(code) }) as AiPlatform & {
    isAvailable: boolean
  }

beforeEach(() => {
  vi.clearAllMocks()
  brand = {
    ...({ id: brandId, name: '禾烛', keywords: ['照明'], industry: '家居', status: 'active' } as Brand),
    enabled_platforms: [],
  }
  products = ['Y', 'Z', 'W'].map(product)
  questions = [question('甲'), question('乙'), question('丙', { product_id: 'Y', search_intent: '比价' })]
  fakeMain.handle({
    'brands:get': () => structuredClone(brand),
    'brands:update': ({ data }) => Object.assign(brand, data),
    'brands:getLogo': () => null,
    'platforms:listTrackable': () =>
      ['deepseek', 'doubao', 'kimi', 'qwen', 'wenxin', 'yuanbao'].map(platform),
    'products:list': () => structuredClone(products),
    'products:update': ({ id, data }) => {
      const stored = products.find(product => product.id === id)
      if (!stored) throw new AppError('not_found', 'No such product')
      return Object.assign(stored, data)
    },
    'competitors:list': () => [{ id: 'R', name: '砚光' } as Competitor],
    'competitors:create': () => ({}) as Competitor,
    'competitors:update': () => ({}) as Competitor,
    'questions:list': () => ({
      brandQuestions: questions.filter(question => !question.product_id),
      productQuestions: [{ productId: 'Y', questions: questions.filter(question => question.product_id) }],
    }),
    'questions:sync': () => ({ success: true }),
    'questions:remove': () => ({ success: true }),
  })
})
afterEach(cleanup)

function mount(unsentInput?: InstanceType<typeof UnsentInput>) {
  return renderScreen(<BrandConfig brandId={brandId} />, { unsentInput })
}
async function open(unsentInput?: InstanceType<typeof UnsentInput>) {
  mount(unsentInput)
  await Promise.all([screen.findByText('甲'), screen.findByLabelText('kimi')])
}

const click = (text: string) => fireEvent.click(screen.getByText(text, { selector: 'button' }))
const clickIcon = (label: string, position = 0) => fireEvent.click(screen.getAllByLabelText(label)[position])
const field = (placeholder: string) => screen.getByPlaceholderText<HTMLInputElement>(placeholder)
const type = (input: HTMLElement, value: string) => fireEvent.change(input, { target: { value } })
const dialog = () => screen.getByRole('dialog')
const dialogCloses = () => waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
const errors = () => vi.mocked(toast.error).mock.calls.map(([message]) => message)

describe('the page', () => {
  test('shows placeholders and then the whole brand', async () => {
    Object.assign(brand, {
      aliases: ['Helio'],
      description: '做灯的',
      website_urls: ['https://helio.cn/', 'https://b.cn'],
    })
    Object.assign(products[0], { industry: '照明', aliases: ['小 Y'], website_url: 'y.cn' })
    // Some stored records say with dashes that there is no industry.
    products[1].industry = '-'
    products[2].industry = ' -- '
    fakeMain.handle({
      'brands:getLogo': () => 'data:image/png;base64,AAAA',
      'competitors:list': () => [
        { id: 'R', name: '砚光', website_url: '无', related_products: ['台灯 Pro'] } as Competitor,
      ],
    })
    mount()
    expect(readScreen()).toEqual([
      '品牌配置',
      '基本信息',
      '[编辑 disabled]',
      '…',
      '产品配置',
      '[添加产品 disabled]',
      '…',
      '竞品配置',
      '[添加竞品 disabled]',
      '…',
      'AI 平台跟踪',
      '开启的平台将用于执行品牌问答搜索任务（影响 AI 平台数据采集）',
      '…',
    ])
    await screen.findByLabelText('kimi')
    await screen.findByText('甲')
    expect(readScreen()).toEqual([
      '品牌配置',
      '基本信息',
      '[编辑]',
      '禾烛 禾烛 家居 Helio [helio.cn https://helio.cn/]',
      '做灯的',
      '照明 提问矩阵（2） [添加问题]',
      '推荐类 甲 [编辑问题] [删除问题]',
      '推荐类 乙 [编辑问题] [删除问题]',
      '产品配置',
      '[添加产品]',
      'Y 照明 小 Y [y.cn https://y.cn] [编辑] [删除]',
      '台灯',
      '护眼 提问矩阵（1） [添加问题]',
      '推荐类 丙 [编辑问题] [删除问题]',
      'Z [编辑] [删除]',
      '台灯',
      '护眼 提问矩阵（0） [添加问题]',
      '暂无问题',
      'W [编辑] [删除]',
      '台灯',
      '护眼 提问矩阵（0） [添加问题]',
      '暂无问题',
      '竞品配置',
      '[添加竞品]',
      '砚光 [无] [编辑] [删除] 相关产品 台灯 Pro',
      'AI 平台跟踪',
      '开启的平台将用于执行品牌问答搜索任务（影响 AI 平台数据采集）',
      'doubao [doubao checked]',
      'qwen [qwen checked]',
      'kimi [kimi checked]',
      'yuanbao [yuanbao checked]',
      'deepseek 敬请期待',
      'wenxin 敬请期待',
    ])
  })

  test('says that a list is empty or full', async () => {
    products = ['1', '2', '3', '4', '5'].map(product)
    fakeMain.handle({ 'competitors:list': () => [], 'platforms:listTrackable': () => [] })
    renderScreen(<BrandConfig brandId={brandId} />)
    await screen.findByText('暂无竞品数据')
    await screen.findByText('暂无可跟踪平台')
    expect(readScreen().slice(-6)).toEqual([
      '竞品配置',
      '[添加竞品]',
      '暂无竞品数据',
      'AI 平台跟踪',
      '开启的平台将用于执行品牌问答搜索任务（影响 AI 平台数据采集）',
      '暂无可跟踪平台',
    ])
    const full = screen.getByText('添加产品', { selector: 'button' })
    expect(full).toHaveProperty('disabled', true)
    fireEvent.focus(full.parentElement!, { relatedTarget: screen.getByText('添加竞品') })
    expect(screen.getByRole('tooltip').textContent).toEqual('最多可添加 5 个')
  })

  test('offers another attempt when it fails to load', async () => {
    fakeMain.handle({ 'products:list': () => Promise.reject(new AppError('timeout', 'late')) })
    mount()
    await screen.findByText('品牌配置加载失败')
    fakeMain.handle({ 'products:list': () => products })
    click('重新加载')
    await screen.findByText('Z')
    expect(screen.queryByText('品牌配置加载失败')).toBeNull()
  })
})

describe('records', () => {
  test.each([
    {
      button: '添加产品',
      form: [
        '添加产品',
        '[取消]',
        '产品名称 [请输入产品名称] 所属行业 [继承品牌行业 (家居)] [请选择或输入产品所属行业] [展开选项] 产品官网 [请输入产品官网] 产品别名 [输入别名后按 Enter 添加] 产品关键词 [输入关键词后按 Enter 添加] 产品介绍 [请输入产品介绍]',
        '0/2000',
        '[取消] [确定]',
      ],
      channel: 'products:create',
      stored: { name: 50, industry: 100, website_url: 200, aliases: [64], keywords: [64], description: 2000 },
    },
    {
      button: '添加竞品',
      form: [
        '添加竞品',
        '[取消]',
        '竞品名称 [请输入竞品名称] 竞品官网 [请输入竞品官网] 相关产品 [输入产品名后按 Enter 添加]',
        '[取消] [确定]',
      ],
      channel: 'competitors:create',
      stored: { name: 50, website_url: 200, related_products: [128] },
    },
    {
      button: '编辑',
      form: [
        '编辑品牌配置',
        '[取消]',
        '[上传 Logo] 品牌名称 [禾烛] 所属行业 [家居] [清除] [展开选项] 品牌官网 [请输入品牌官网] 品牌别名 [输入别名后按 Enter 添加] 品牌关键词 照明 [移除标签 照明] [] 品牌介绍 0/2000 [请输入品牌介绍]',
        '[取消] [保存]',
      ],
      channel: 'brands:update',
      stored: {
        name: 50,
        industry: 100,
        website_urls: [200],
        aliases: [64],
        keywords: [2, 64],
        description: 2000,
      },
    },
  ] as const)('the form behind "$button" stores the longest texts that it takes', async row => {
    fakeMain.handle({ 'products:create': () => product('X') })
    await open()
    click(row.button)
    expect(readScreen(dialog())).toEqual(row.form)
    for (const input of dialog().querySelectorAll<HTMLInputElement>('input:not([type=file]), textarea')) {
      type(input, (input.placeholder.includes('官网') ? 'https://a.cn/' : '').padEnd(input.maxLength, '长'))
      fireEvent.blur(input)
    }
    fireEvent.submit(dialog().querySelector('form')!)
    await dialogCloses()
    const { data } = fakeMain.calls(row.channel).at(-1)!
    const lengths = Object.entries(data).map(([name, value]) => [
      name,
      typeof value === 'string' ? value.length : (value as string[]).map(text => text.length),
    ])
    expect(Object.fromEntries(lengths)).toEqual(row.stored)
  })

  test('a product and a competitor are deleted only after a question', async () => {
    fakeMain.handle({
      'products:delete': ({ id }) => void (products = products.filter(product => product.id !== id)),
      'competitors:delete': () => {
        throw new AppError('timeout', 'late')
      },
    })
    await open()
    clickIcon('删除')
    expect(readScreen(dialog())).toEqual([
      '删除产品',
      '确定要删除产品 "Y" 吗？此操作无法撤销。',
      '[取消] [删除]',
    ])
    click('取消')
    await dialogCloses()
    clickIcon('删除')
    click('删除')
    await dialogCloses()
    expect(fakeMain.calls('products:delete')).toEqual([{ id: 'Y' }])
    await waitFor(() => expect(screen.queryByText('Y')).toBeNull())
    expect(fakeMain.calls('questions:list')).toHaveLength(2)

    clickIcon('删除')
    click('删除')
    await dialogCloses()
    await waitFor(() => expect(screen.queryByText('Z')).toBeNull())

    fireEvent.click(within(screen.getByRole('region', { name: '竞品配置' })).getByLabelText('删除'))
    expect(readScreen(dialog())).toEqual([
      '删除竞品',
      '确定要删除竞品 "砚光" 吗？此操作无法撤销。',
      '[取消] [删除]',
    ])
    click('删除')
    await dialogCloses()
    expect(errors()).toEqual(['操作超时', '提交失败'])
    screen.getByText('砚光')
  })

  test('saving a product or competitor writes only its changed fields', async () => {
    await open()
    clickIcon('编辑')
    products = [
      { ...product('Y'), description: '新介绍' },
      { ...product('Z'), name: 'Z2', industry: '-' },
      product('X'),
    ]
    type(field('请输入产品名称'), ' Y2 ')
    click('确定')
    await dialogCloses()
    expect(fakeMain.calls('products:update')).toEqual([{ id: 'Y', data: { name: 'Y2' } }])
    expect(fakeMain.calls('products:delete')).toEqual([])
    screen.getByText('X')

    clickIcon('编辑', 3)
    type(field('请输入竞品官网'), 'r.cn')
    click('确定')
    await dialogCloses()
    expect(fakeMain.calls('competitors:update')).toEqual([{ id: 'R', data: { website_url: 'https://r.cn' } }])
  })

  test('a product that the agent adds appears at once, and an open dialog keeps its text', async () => {
    await open()
    clickIcon('编辑')
    type(field('请输入产品名称'), 'Y2')
    products.push(product('X'))
    dispatchEvent(new Event('velmora:brands-changed'))
    await screen.findByText('X')
    expect(field('请输入产品名称').value).toBe('Y2')
  })

  test('a click beside a dialog closes it only while nothing was entered', async () => {
    await open()
    const clickBeside = async () => {
      // The dialog listens for outside clicks from the next task on.
      await act(() => new Promise(resolve => setTimeout(resolve)))
      for (const fire of [fireEvent.pointerDown, fireEvent.mouseDown, fireEvent.click])
        fire(document.querySelector('.motion-backdrop')!)
    }
    for (const placeholder of ['请输入产品介绍', '输入别名后按 Enter 添加']) {
      clickIcon('编辑')
      fireEvent.input(field(placeholder), { target: { value: '长长的介绍' } })
      await clickBeside()
      expect(field(placeholder).value).toBe('长长的介绍')
      clickIcon('取消')
      await dialogCloses()
    }
    clickIcon('编辑')
    await clickBeside()
    await dialogCloses()
  })

  test('a form that goes away is filled in again until it is saved or cancelled', async () => {
    const input = new UnsentInput('a')
    const description = () => field('请输入产品介绍').value
    const notice = () => within(dialog()).queryByRole('status')?.textContent
    await open(input)
    clickIcon('编辑')
    type(field('请输入产品介绍'), '长长的介绍')
    const alias = () => field('输入别名后按 Enter 添加')
    type(alias(), '小')
    alias().focus()
    fireEvent.blur(alias()) // The user switches to another window.
    cleanup()

    await open(input)
    expect([description(), alias().value]).toEqual(['长长的介绍', '小'])
    expect(notice()).toBe('已恢复您上次填写、还没有保存的内容。')
    await waitFor(() => expect(document.activeElement).toBe(alias()))
    fireEvent.keyDown(dialog(), { key: 'Escape' })
    cleanup()

    products[0].description = '来自智能体'
    await open(input)
    expect([description(), notice()]).toEqual(['长长的介绍', expect.stringContaining('后来有了改动')])
    clickIcon('取消')
    await dialogCloses()
    clickIcon('编辑')
    expect([description(), notice()]).toEqual(['来自智能体', undefined])
    type(field('请输入产品介绍'), '更长的介绍')
    click('确定')
    await dialogCloses()
    expect(products[0].description).toBe('更长的介绍')
    expect(input.hasBelow(brandId)).toBe(false)
  })

  test('a product that could not be saved stays in its dialog, and can be saved again', async () => {
    await open()
    clickIcon('编辑')
    products.shift()
    const link = screen.getByRole('button', { name: '继承品牌行业 (家居)' })
    link.focus()
    await act(async () => link.click())
    // The dialog would take the focus, and Tab begin again at its top.
    expect(document.activeElement).not.toBe(screen.getByRole('dialog'))
    click('确定')
    await waitFor(() => expect(errors()).toEqual(['记录不存在', '提交失败']))
    expect(field('请选择或输入产品所属行业').value).toBe('家居')
    products.unshift(product('Y'))
    click('确定')
    await dialogCloses()
    expect(products[0].industry).toBe('家居')
  })

  test('only the changed fields of the basic information are overwritten', async () => {
    await open()
    click('编辑')
    brand.description = '来自智能体'
    type(field('请输入品牌官网'), 'a.cn，b.cn, c.cn')
    click('保存')
    await dialogCloses()
    expect(brand).toMatchObject({
      description: '来自智能体',
      website_urls: ['https://a.cn', 'https://b.cn', 'https://c.cn'],
    })
  })

  test('stored addresses that are no web sites can be removed', async () => {
    products[0].website_url = 'http://intranet'
    brand.website_urls = ['http://intranet', 'https://a.cn']
    await open()
    clickIcon('编辑')
    type(field('请输入产品官网'), '')
    click('确定')
    await dialogCloses()
    expect(products[0].website_url).toBe('')

    click('编辑')
    type(field('请输入品牌官网'), 'https://a.cn')
    click('保存')
    await dialogCloses()
    expect(brand.website_urls).toEqual(['https://a.cn'])
  })

  test('a save that ends late neither closes nor refills the next dialog', async () => {
    let finish = () => {}
    fakeMain.handle({
      'competitors:create': () => new Promise(resolve => (finish = () => resolve({} as Competitor))),
    })
    await open()
    click('添加竞品')
    type(field('请输入竞品名称'), '先')
    click('确定')
    await waitFor(() => expect(fakeMain.calls('competitors:create')).toHaveLength(1))
    expect(readScreen(dialog()).at(-1)).toBe('[取消 disabled] [保存中 disabled busy]')
    clickIcon('取消')
    click('添加竞品')
    type(field('请输入竞品名称'), '后')
    finish()
    await waitFor(() =>
      expect(JSON.stringify(fakeMain.calls('tracking:track'))).toContain('competitor_save_result'),
    )
    await act(async () => {})
    expect(field('请输入竞品名称').value).toBe('后')
  })

  test('every invalid field is marked, and one toast names the most important', async () => {
    await open()
    click('添加产品')
    type(field('请输入产品名称'), '灯')
    type(field('请输入产品官网'), 'lamp')
    click('确定')
    expect(errors()).toEqual(['请输入正确的网址格式'])
    expect(document.querySelectorAll('[aria-invalid=true]')).toHaveLength(3)
    const reasons = () => screen.getAllByRole('alert').map(reason => reason.textContent)
    expect(reasons()).toEqual(['请输入正确的网址格式', '产品关键词不能为空', '产品介绍不能为空'])

    const keywords = field('输入关键词后按 Enter 添加')
    type(keywords, '草稿')
    fireEvent.paste(keywords, { clipboardData: { getData: () => 'a 护眼 Galaxy S24，a\nc' } })
    for (const repeat of [false, true]) fireEvent.keyDown(keywords, { key: 'Backspace', repeat })
    type(keywords, '离开')
    fireEvent.blur(keywords)
    expect(screen.getAllByLabelText(/移除标签/).map(button => button.parentElement!.textContent)).toEqual([
      'a',
      '护眼',
      'Galaxy S24',
      '离开',
    ])
    expect(keywords.getAttribute('aria-invalid')).toBeNull()
    clickIcon('移除标签 护眼')
    expect(screen.getAllByLabelText(/移除标签/)).toHaveLength(3)
    expect(document.activeElement).toBe(keywords)
    expect(reasons()).toEqual(['请输入正确的网址格式', '产品介绍不能为空'])

    clickIcon('取消')
    await dialogCloses()
    click('添加竞品')
    type(field('请输入竞品官网'), 'r')
    click('确定')
    expect(reasons()).toEqual(['竞品名称不能为空', '请输入正确的网址格式'])

    clickIcon('取消')
    await dialogCloses()
    click('编辑')
    type(field('请输入品牌官网'), 'r')
    type(field('输入别名后按 Enter 添加'), '禾烛')
    fireEvent.blur(field('输入别名后按 Enter 添加'))
    clickIcon('移除标签 照明')
    click('保存')
    expect(reasons()).toEqual(['请输入正确的网址格式', '别名不能与品牌名称相同', '品牌关键词不能为空'])
  })

  test.each([
    ['fails', () => Promise.reject(new AppError('internal', 'Down'))],
    ['is empty', () => ({ brand_industry_options: [], news_channel_types: [], wmedia_industries: [] })],
  ])('the built-in industries are offered without a toast when the dictionary %s', async (_, reply) => {
    const ask = vi.fn(reply)
    fakeMain.handle({ 'media-delivery:get-industries': ask })
    await open()
    click('添加产品')
    await waitFor(() => expect(ask).toHaveBeenCalled())
    await act(() => new Promise(resolve => setTimeout(resolve, 50)))
    fireEvent.focus(field('请选择或输入产品所属行业'))
    expect(within(screen.getByRole('listbox')).getAllByRole('option')).toHaveLength(23)
    expect(errors()).toEqual([])
  })

  test('an industry is found by typing and chosen with the keyboard or the pointer', async () => {
    Element.prototype.scrollIntoView = () => {}
    await open()
    click('添加产品')
    const industry = field('请选择或输入产品所属行业')
    const options = () =>
      within(dialog())
        .queryAllByRole('option')
        .map(option => option.textContent)
    const press = (...keys: string[]) => {
      for (const key of keys) fireEvent.keyDown(industry, { key })
      return [industry.value, ...options()]
    }
    // A press takes the focus away from the field unless the pressed element prevents it.
    const clickOn = (element: HTMLElement) => {
      if (fireEvent.mouseDown(element)) act(() => industry.blur())
      fireEvent.click(element)
    }
    act(() => industry.focus())
    type(industry, '家')
    expect(options()).toEqual(['家居'])
    type(industry, '新')
    expect(press('ArrowDown', 'Enter')).toEqual(['新闻资讯'])
    clickIcon('清除')
    expect(options()).toHaveLength(23)
    expect(press('ArrowUp', 'ArrowDown', 'ArrowDown', 'Enter')).toEqual(['餐饮'])
    expect(press('ArrowDown')).toEqual(['餐饮', '餐饮'])
    expect(press('Escape')).toEqual(['餐饮'])
    clickOn(screen.getByLabelText('清除'))
    clickOn(screen.getByLabelText('收起选项'))
    expect(options()).toEqual([])
    clickOn(screen.getByLabelText('展开选项'))
    clickOn(screen.getByRole('option', { name: '健康' }))
    expect(press()).toEqual(['健康'])
  })

  test('late replies for the previous brand are dropped', async () => {
    const held: (() => void)[] = []
    fakeMain.handle({
      'products:list': request =>
        request.brandId === brandId
          ? new Promise(resolve => held.push(() => resolve(products)))
          : [product('另一个')],
    })
    mount().rerender(<BrandConfig brandId={otherBrandId} />)
    await screen.findByText('另一个')
    await act(async () => held[0]())
    expect(screen.queryByText('Z')).toBeNull()
    screen.getByText('另一个')
  })
})

describe('platforms', () => {
  test('a new brand gets the available platforms once, in display order', async () => {
    await open()
    expect(brand.enabled_platforms).toEqual(['doubao', 'qwen', 'kimi', 'yuanbao'])
    for (const code of brand.enabled_platforms) {
      clickIcon(code)
      await screen.findByLabelText(code, { selector: '[aria-checked=false]:enabled' })
    }
    expect(toast.success).toHaveBeenCalledTimes(3)
    expect(toast.warning).toHaveBeenCalledExactlyOnceWith('已关闭所有平台跟踪，将无法获取 AI 平台数据')
    cleanup()
    await open()
    expect(brand.enabled_platforms).toEqual([])
  })

  test.each([
    ['a brand of the user without platforms', '栗野', [], [], ['kimi']],
    ['a brand of the user with the practice platform', '栗野', ['practice'], ['practice'], ['kimi']],
    ['the practice brand', '禾烛', [], ['practice'], ['practice']],
  ])(
    '%s tracks the right platforms before and after the first key',
    async (_, name, stored, before, after) => {
      Object.assign(brand, { name, enabled_platforms: stored })
      for (const [hasKey, tracked] of [
        [false, before],
        [true, after],
      ] as const) {
        fakeMain.handle({
          'platforms:listTrackable': () => [
            { ...platform('kimi'), isAvailable: hasKey },
            { ...platform('practice'), isAvailable: !hasKey },
          ],
        })
        mount()
        await screen.findByLabelText(hasKey ? 'kimi' : 'practice', { selector: '[role=switch]' })
        expect(brand.enabled_platforms).toEqual(tracked)
        cleanup()
      }
    },
  )

  test('a platform that could not be switched keeps its state and can be tried again', async () => {
    brand.enabled_platforms = ['kimi']
    fakeMain.handle({ 'brands:update': () => Promise.reject(new AppError('timeout', 'late')) })
    await open()
    clickIcon('kimi')
    await waitFor(() => expect(errors()).toEqual(['操作超时', '保存失败']))
    fakeMain.handle({ 'brands:update': ({ data }) => Object.assign(brand, data) })
    await screen.findByLabelText('kimi', { selector: '[aria-checked=true]:enabled' })
    clickIcon('kimi')
    await screen.findByLabelText('kimi', { selector: '[aria-checked=false]:enabled' })
    expect(fakeMain.calls('brands:update').at(-1)).toEqual({
      id: brandId,
      data: { enabled_platforms: [], platforms_initialized: true },
    })
  })

  test('with the local service, platforms without a key lead to the page for keys', async () => {
    const withdrawn = { ...platform('practice'), isAvailable: false }
    fakeMain.handle({ 'platforms:listTrackable': () => [platform('kimi'), platform('wenxin'), withdrawn] })
    const openPage = vi.spyOn(window, 'open').mockReturnValue(null)
    await open()
    click('填写密钥')
    expect(openPage.mock.calls[0][0]).toBe('http://service.example/dashboard')
    expect(screen.queryByText('practice')).toBeNull()
  })

  test('turning off the last available platform warns although an unavailable one is still chosen', async () => {
    brand.enabled_platforms = ['deepseek', 'kimi']
    await open()
    clickIcon('kimi')
    await screen.findByLabelText('kimi', { selector: '[aria-checked=false]:enabled' })
    expect(toast.success).not.toHaveBeenCalled()
    expect(toast.warning).toHaveBeenCalledOnce()
  })

  test('an archived brand has no controls but its switches, of which one is saved at a time', async () => {
    brand.status = 'archived'
    await open()
    expect(document.querySelectorAll('button:not([role=switch])')).toHaveLength(0)
    clickIcon('qwen')
    clickIcon('kimi')
    await waitFor(() => expect(toast.success).toHaveBeenCalled())
    expect(brand.enabled_platforms).toEqual(['doubao', 'kimi', 'yuanbao'])
  })
})

describe('questions', () => {
  const editor = () => field('请输入问题内容')
  const editorCloses = () => waitFor(() => expect(screen.queryByPlaceholderText('请输入问题内容')).toBeNull())
  async function changeElsewhere(changed: Question[]) {
    questions = [question('新'), ...changed]
    dispatchEvent(new Event('velmora:brands-changed'))
    await screen.findByText('新')
  }

  test('a save sends only the edited question, with the agent’s fields', async () => {
    await open()
    clickIcon('编辑问题', 2)
    expect(editor().value).toBe('丙')
    questions.shift()
    type(editor(), ' 丙二 ')
    fireEvent.keyDown(editor(), { key: 'Enter' })
    await editorCloses()
    const edited = { question_content: '丙二', question_type: 0, source_type: 0, search_intent: '比价' }
    expect(fakeMain.calls('questions:sync')).toEqual([
      { brand_id: brandId, items: [{ id: '丙', product_id: 'Y', ...edited }] },
    ])

    // With another type alone, the question is still the agent's.
    clickIcon('编辑问题')
    fireEvent.keyDown(screen.getByRole('combobox', { name: '问题类型' }), { key: '2' })
    fireEvent.keyDown(editor(), { key: 'Enter' })
    await editorCloses()
    expect(fakeMain.calls('questions:sync')[1].items).toMatchObject([{ question_type: 2, source_type: 1 }])
  })

  test('an editor whose question is gone keeps its text and saves it as a new question', async () => {
    await open()
    clickIcon('编辑问题', 2)
    type(editor(), '丙二')
    await changeElsewhere([])
    act(() => editor().blur())
    await editorCloses()
    expect(fakeMain.calls('questions:sync')[0].items[0]).toEqual({
      product_id: 'Y',
      question_content: '丙二',
      question_type: 0,
      source_type: 0,
    })
  })

  test('a dialog that takes the focus saves no half question, which is kept when the tab goes away', async () => {
    const input = new UnsentInput('a')
    await open(input)
    fireEvent.click(screen.getAllByText('添加问题')[1])
    type(editor(), '哪款护')
    const request = render(
      <Dialog open onClose={() => {}}>
        <DialogTitle>需要您接管浏览器</DialogTitle>
        <button type="button">立即接管</button>
      </Dialog>,
    )
    await waitFor(() => expect(document.activeElement?.textContent).toBe('立即接管'))
    request.unmount()
    await waitFor(() => expect(document.activeElement).toBe(editor()))
    cleanup()

    await open(input)
    expect(editor().value).toBe('哪款护')
    expect(fakeMain.calls('questions:sync')).toEqual([])
    fireEvent.keyDown(editor(), { key: 'Enter' })
    await editorCloses()
    expect(input.hasBelow(brandId)).toBe(false)
  })

  test('a kept text replaces what the agent has written meanwhile only when the user says so', async () => {
    const input = new UnsentInput('a')
    await open(input)
    clickIcon('编辑问题')
    type(editor(), '甲一')
    cleanup()
    questions[0].question_content = '甲二'
    mount(input)
    await waitFor(editor)
    act(() => editor().blur())
    expect([editor().value, screen.getByRole('alert').textContent]).toEqual([
      '甲一',
      expect.stringContaining('后来有了改动'),
    ])
    expect(fakeMain.calls('questions:sync')).toEqual([])
    fireEvent.keyDown(editor(), { key: 'Enter' })
    await editorCloses()
    expect(fakeMain.calls('questions:sync')).toHaveLength(1)
  })

  test('a new question is stored with its type in the list where it was added', async () => {
    await open()
    fireEvent.click(screen.getAllByText('添加问题')[1])
    type(editor(), '哪款护眼')
    const questionType = screen.getByRole('combobox', { name: '问题类型' })
    act(() => questionType.focus())
    expect(document.activeElement).toBe(questionType)
    fireEvent.keyDown(questionType, { key: '2' })
    expect(fakeMain.calls('questions:sync')).toEqual([])
    fakeMain.handle({ 'questions:sync': () => Promise.reject(new AppError('timeout', 'late')) })
    fireEvent.keyDown(editor(), { key: 'Enter' })
    await screen.findByRole('alert')
    expect(readScreen(editor().closest('li')!)).toEqual([
      '[问题类型 评价类] [请输入问题内容 哪款护眼 invalid] [取消]',
      '问题内容保存失败，请稍后重试',
    ])
    fakeMain.handle({ 'questions:sync': () => ({ success: true }) })
    fireEvent.keyDown(editor(), { key: 'Enter' })
    await editorCloses()
    expect(fakeMain.calls('questions:sync')[1].items).toEqual([
      { question_content: '哪款护眼', question_type: 2, product_id: 'Y', source_type: 0 },
    ])
    expect(toast.success).toHaveBeenCalledOnce()
  })

  test.each([
    { action: 'Escape', text: '草稿', perform: () => fireEvent.keyDown(editor(), { key: 'Escape' }) },
    { action: 'leaving a blank field', text: ' ', perform: () => act(() => editor().blur()) },
  ])('$action cancels', async ({ text, perform }) => {
    await open()
    fireEvent.click(screen.getAllByText('添加问题')[0])
    type(editor(), text)
    perform()
    await editorCloses()
    expect(fakeMain.calls('questions:sync')).toEqual([])
  })

  test('a text that the same list already has is refused with its reason, but another list may have it', async () => {
    await open()
    clickIcon('编辑问题')
    type(editor(), ' 乙 ')
    fireEvent.keyDown(editor(), { key: 'Enter' })
    expect(screen.getByRole('alert').textContent).toContain('已有相同的问题')

    type(editor(), '丙')
    fireEvent.keyDown(editor(), { key: 'Enter' })
    await editorCloses()
    expect(fakeMain.calls('questions:sync')).toHaveLength(1)
  })

  test('the question first chosen is deleted although the list has reloaded and the first attempt failed', async () => {
    fakeMain.handle({ 'questions:remove': () => Promise.reject(new AppError('timeout', 'late')) })
    await open()
    clickIcon('删除问题', 1)
    await changeElsewhere(questions)
    click('删除')
    await waitFor(() => expect(errors()).toEqual(['操作超时', '提交失败: 操作超时']))
    expect(readScreen(dialog())).toEqual([
      '删除问题',
      '确定要删除该问题吗？此操作无法撤销。',
      '[取消] [删除]',
    ])
    fakeMain.handle({ 'questions:remove': () => ({ success: true }) })
    click('删除')
    await dialogCloses()
    expect(fakeMain.calls('questions:remove')).toEqual(Array(2).fill({ brandId, questionId: '乙' }))
  })
})
