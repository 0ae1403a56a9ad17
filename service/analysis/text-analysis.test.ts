import { expect, test } from 'vitest'
import { deepAnalysisResultSchema } from '../../common/schemas/deep-analysis'
import longAnswer from './fixtures/water-purifiers.md?raw'
import { analyseText } from './text-analysis'

const brand = { id: 'brand', name: '澄杉', aliases: ['CHENGSHAN', '澄'] }
const rival = { id: 'rival', name: '泉枳', aliases: ['泉枳净水'] }
const third = { id: 'third', name: '沅滤', aliases: ['Dr.Yuan+'] }

const analyse = (content: string, products = [brand, rival, third]) =>
  analyseText({
    idempotency_key: '1',
    request: { content, products, keywords: ['净水器', '滤芯', '空调'], sources: ['https://a.example/1'] },
  })

const [NEGATIVE, NEUTRAL, POSITIVE] = [0, 1, 2]
const sentiments = (content: string) =>
  Object.fromEntries(analyse(content).sentiments.map(({ product_id, sentiment }) => [product_id, sentiment]))

/** Returns the quoted words of praise (+) and blame (-) for each product. */
const opinions = (content: string) =>
  Object.fromEntries(
    analyse(content).sentiments.map(({ product_id, sentiment_kws }) => [
      product_id,
      sentiment_kws.map(({ sentiment, keyword }) => `${sentiment === 1 ? '+' : '-'}${keyword}`).join(' '),
    ]),
  )

test('a long answer is read as a reader would', () => {
  const result = analyse(longAnswer)
  expect(deepAnalysisResultSchema.parse(result)).toEqual(result)
  expect(result.products.map(({ id, rank }) => [id, rank])).toEqual([
    ['rival', 1],
    ['brand', 2],
    ['third', 3],
  ])
  expect(sentiments(longAnswer)).toEqual({ rival: NEUTRAL, brand: POSITIVE, third: NEGATIVE })
  expect(result.keywords).toEqual(['净水器', '滤芯'])
  expect(opinions(longAnswer)).toEqual({
    rival: '+很快 +精度高 +稳定 -价格高 -成本高 -噪音明显',
    brand: '+优势 +性价比高 +不错 +安静 +及时 -缺点 +省心',
    third: '+便宜 -不达标 -召回 -投诉 -迟缓 -不建议 -不推荐',
  })
  expect(result.summary).toMatch(
    /^家用净水器怎么选？泉枳 S8 Pro；泉枳是.*沅滤不用插电，也没有废水，价格便宜。$/,
  )
  expect(result.summary.length).toBeLessThanOrEqual(200)
})

test('opinions are quoted whole, with their negation, and only the first ten', () => {
  expect(
    opinions('澄杉做工优秀，价格不算高，没有出现漏水，但噪音不小。泉枳有安全隐患，售后不太好。'),
  ).toEqual({
    brand: '+做工优秀 +价格不算高 +没有出现漏水 -噪音不小',
    rival: '-安全隐患 -售后不太好',
  })
  const faults = '漏水 漏电 异响 异味 掉漆 生锈 开裂 松动 过热 断连 死机'.split(' ')
  expect(opinions(`澄杉${faults.join('、')}。`).brand.split(' ')).toEqual(
    faults.slice(0, 10).map(fault => `-${fault}`),
  )
})

test('an answer that names nobody gives no mention', () => {
  const { products, sentiments } = analyse(
    '选净水器先看水质。出水快、滤芯便宜的更省心，老牌厂商的售后也更好。',
  )
  expect([products, sentiments]).toEqual([[], []])
})

test.each<[text: string, expected: Record<string, number>]>([
  ['澄杉的滤芯不便宜，安装也不方便。', { brand: NEGATIVE }],
  ['用了半年，澄杉没有出现漏水，噪音也不大。', { brand: POSITIVE }],
  ['澄杉很好（https://a.cn/1 和 https://a.cn/泉枳）。', { brand: POSITIVE }],
  ['澄杉成立于 2015 年，总部在杭州。', { brand: NEUTRAL }],
  ['和泉枳相比，澄杉更安静，售后也更好。', { rival: NEUTRAL, brand: POSITIVE }],
  ['和泉枳一样，澄杉也很安静。', { rival: NEUTRAL, brand: POSITIVE }],
  ['！\n\n澄杉很好！', { brand: POSITIVE }],
  ['澄杉不如泉枳耐用。', { brand: NEGATIVE, rival: NEUTRAL }],
  ['泉枳、澄杉和沅滤都很可靠。', { rival: POSITIVE, brand: POSITIVE, third: POSITIVE }],
  ['口碑好的泉枳适合大家庭；澄杉则被多次投诉，故障率高。', { rival: POSITIVE, brand: NEGATIVE }],
  ['澄杉比较常见。市面上其他品牌质量参差不齐。', { brand: NEUTRAL }],
  ['澄杉不好。泉枳不太好，沅滤不是很好。', { brand: NEGATIVE, rival: NEGATIVE, third: NEGATIVE }],
  ['澄杉不差，泉枳不贵，沅滤好不好不好说。', { brand: POSITIVE, rival: POSITIVE, third: NEUTRAL }],
  ['不得不推荐澄杉。泉枳质量不怎么好。', { brand: POSITIVE, rival: NEGATIVE }],
  ['澄杉太吵了。泉枳就是垃圾。沅滤不行，别买。', { brand: NEGATIVE, rival: NEGATIVE, third: NEGATIVE }],
  ['澄杉偏重。泉枳真的有点贵。沅滤有点丑。', { brand: NEGATIVE, rival: NEGATIVE, third: NEGATIVE }],
  ['澄杉一般装在垃圾处理器旁边。泉枳一般。', { brand: NEUTRAL, rival: NEGATIVE }],
  [
    '澄杉的功能有安全、定时、童锁。泉枳很安全。沅滤不安全。',
    { brand: NEUTRAL, rival: POSITIVE, third: NEGATIVE },
  ],
  [
    '| 项目 | 澄杉 | 泉枳 | 别家 |\n|---|---|---|---|\n| 噪音 | 小 | 大 | 大 |\n| 售后 | 及时 | | 敷衍 |',
    { brand: POSITIVE, rival: NEGATIVE },
  ],
  ['ChengShan C3 值得推荐', { brand: POSITIVE }],
  ['网站 chengshanshop 打不开，澄清一下', {}],
  ['Dr.Yuan+ 值得推荐', { third: POSITIVE }],
])('%s', (text, expected) => {
  expect(sentiments(text)).toEqual(expected)
})

test.each([
  '1. 澄杉很可靠\n来源：https://a.example/1\n2. 泉枳漏水',
  '1. 澄杉很可靠\n来源：\n- 沅滤横评\n2. 泉枳漏水',
  '- 澄杉很可靠\n- 来源：\n  - 沅滤横评\n- 泉枳漏水',
  '澄杉很可靠。\n\n**来源：**\n\n[1] 横评\n\n[2] 沅滤横评\n\n泉枳漏水。',
  '澄杉很可靠。\n## 参考资料\n沅滤横评\n## 补充\n泉枳漏水。',
])('a list of sources is skipped, and the answer goes on after it: %j', content => {
  expect(sentiments(content)).toEqual({ brand: POSITIVE, rival: NEGATIVE })
})

test.each([
  ['理想', ['理想 L9 很好', '蔚来和理想都行', '理想的续航不错'], ['这是理想的选择', '效果不太理想']],
  ['完美', ['完美的产品不错'], ['表现完美', '完美之选']],
  ['美的', ['美的空调', '和美的相比', '首选美的'], ['完美的体验', '很美的风景']],
  ['小米', ['小米手机', '小米的售后'], ['喝小米粥']],
  ['砚光', ['砚光照度高'], []],
  ['iPhone', ['iPhone16', 'iphone 16', 'iPhonePro', '| iPhone | vivo |'], ['iPhoneography']],
  ['vivo', ['vivoX200', '推荐vivo'], ['Vivobook 15']],
  ['C3', ['C3Pro', '选 C3。'], ['C30']],
  ['TP-Link', ['tp-link 路由器', 'TPLink', 'TP–LINK'], []],
  ['A.O.史密斯', ['A.O. 史密斯', 'AO史密斯'], ['史密斯']],
  ['7-11', ['7-11 便利店'], ['7.11 大促', '711 元']],
  ['I.T', ['I.T 门店', 'i.t'], ['IT 行业', 'is it']],
])('%s is named in %j, but not in %j', (name, naming, others) => {
  const isNamed = (text: string) => analyse(text, [{ id: 'brand', name, aliases: [] }]).products.length > 0
  expect([...naming, ...others].filter(isNamed)).toEqual(naming)
})

test.each(['## ', '1. **', '**', '- '])(
  'text under the heading %s is about the product in it, until the next heading',
  mark => {
    const end = mark.endsWith('**') ? '**' : ''
    const content = `${mark}泉枳${end}\n出水快，做工扎实。\n\n${mark}滤小白${end}\n漏水，投诉多。\n\n${mark}澄杉${end}\n性价比高。`
    expect(sentiments(content)).toEqual({ rival: POSITIVE, brand: POSITIVE })
  },
)

test('where names overlap, the longest one counts', () => {
  const line = { id: 'line', name: '泉枳 Mini', aliases: [] }
  expect(analyse('推荐泉枳mini，其次是澄杉', [brand, rival, line]).products.map(({ id }) => id)).toEqual([
    'line',
    'brand',
  ])
})

test('each cited site is listed once, by its usual name or else by the name in its page titles', () => {
  const titles = {
    'https://news.163.com/a': '净水器怎么选 - 某某频道',
    'https://my163.com/b': '滤芯多久换一次 | 净水之家',
    'https://home.example/d': '家庭用水_都市家居周刊',
    'https://other.example/e': '没有站名的标题',
    'https://one.example/f': '净水器 - 官网',
    'https://two.example/g': '净水器选购 | 2026 年版',
    'https://three.example/h': '净水器选购_10大品牌',
    'https://39.net/i': '喝水的学问_39健康网',
    'https://baijiahao.baidu.com/j': '',
    'https://www.baidu.com/k': '',
  }
  const [first, second, ...others] = Object.keys(titles)
  const { channels } = analyseText({
    idempotency_key: '1',
    request: {
      content: '回答',
      products: [],
      keywords: [],
      sources: [first, second, 'https://home.example/c', 'no address', ...others],
    },
    geo_context: { main_products: [], source_titles: titles },
  })
  expect(channels).toEqual([
    { domain: 'news.163.com', name: '网易', url: 'https://news.163.com' },
    { domain: 'my163.com', name: '净水之家', url: 'https://my163.com' },
    { domain: 'home.example', name: '都市家居周刊', url: 'https://home.example' },
    ...['other', 'one', 'two', 'three'].map(name => ({
      domain: `${name}.example`,
      name: `${name}.example`,
      url: `https://${name}.example`,
    })),
    { domain: '39.net', name: '39健康网', url: 'https://39.net' },
    { domain: 'baijiahao.baidu.com', name: '百家号', url: 'https://baijiahao.baidu.com' },
    { domain: 'www.baidu.com', name: '百度', url: 'https://www.baidu.com' },
  ])
})
