import { expect, test } from 'vitest'
import { STATIC_FALLBACK_INDUSTRIES } from '../../../common/industries'
import { calculateFuzzyMatchScore, recommendIndustries } from './industry-match'

test.each([
  ['财经商业', 100],
  ['财经', 88],
  ['商业', 88],
  ['经商', 68],
  ['财经新闻', 68],
  ['财务', 0],
  ['财', 0],
])('%s scores %i against 财经商业', (query, score) => {
  expect(calculateFuzzyMatchScore(query, '财经商业')).toBe(score)
})

test.each([
  { rule: 'follows the option', brand: '科技', products: [], news: ['IT科技'], self: ['科技'] },
  {
    rule: 'finds an option by its target',
    brand: 'ＩＴ科技',
    products: [],
    news: ['IT科技'],
    self: ['科技'],
  },
  {
    rule: 'ranks the brand first and then the more frequent product industry',
    brand: '历史',
    products: ['母婴', '教育', '教育', '--', null],
    news: ['教育培训', '亲子母婴'],
    self: ['历史', '教育', '母婴'],
  },
  {
    rule: 'falls back to similar names',
    brand: '汽车垂直行业',
    products: [],
    news: ['汽车网站'],
    self: ['汽车'],
  },
  {
    rule: 'finds a name within a longer one',
    brand: '国产汽车',
    products: [],
    news: [],
    self: ['汽车'],
  },
  { rule: 'can be empty', brand: '--', products: ['航天'], news: [], self: [] },
])('the recommendation $rule', ({ brand, products, news, self }) => {
  const result = recommendIndustries(STATIC_FALLBACK_INDUSTRIES, { brand, products })
  expect(result.news).toMatchObject({ primaryIndustry: news[0] ?? null, candidateIndustries: news })
  expect(result.self_media.candidateIndustries).toEqual(self)
  expect(result.news.allIndustries.slice(0, news.length)).toEqual(news)
  expect(result.news.allIndustries).toHaveLength(STATIC_FALLBACK_INDUSTRIES.news_channel_types.length)
})
