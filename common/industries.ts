/** An industry that a brand or product can name, with the media categories that correspond to it. */
export interface BrandIndustryOption {
  label: string
  source: 'generic' | 'custom'
  news_targets: string[]
  wmedia_targets: string[]
}

const rows: [label: string, source: BrandIndustryOption['source'], news: string[], wmedia: string[]][] = [
  ['财经', 'generic', ['财经商业'], ['财经']],
  ['餐饮', 'custom', ['食品餐饮'], ['美食']],
  ['房产', 'custom', ['房产家居'], ['家居']],
  ['工业贸易', 'generic', ['工业贸易'], []],
  ['公益', 'generic', ['公益'], ['公益']],
  ['家居', 'custom', ['房产家居'], ['家居']],
  ['健康', 'generic', ['健康医疗'], ['健康']],
  ['教育', 'generic', ['教育培训'], ['教育']],
  ['酒店', 'custom', ['酒店旅游'], ['旅游']],
  ['科技', 'generic', ['IT科技'], ['科技']],
  ['历史', 'generic', [], ['历史']],
  ['旅游', 'custom', ['酒店旅游'], ['旅游']],
  ['母婴', 'generic', ['亲子母婴'], ['母婴']],
  ['汽车', 'generic', ['汽车网站'], ['汽车']],
  ['情感', 'generic', [], ['情感']],
  ['社会', 'generic', [], ['社会']],
  ['生活', 'generic', ['生活消费'], ['生活']],
  ['时尚', 'generic', ['女性时尚'], ['时尚']],
  ['体育', 'generic', ['体育运动'], ['体育']],
  ['文化', 'generic', ['文化艺术'], ['文化']],
  ['新闻资讯', 'custom', ['新闻资讯', '软文资讯'], ['新闻', '资讯']],
  ['游戏', 'generic', ['游戏网站'], ['游戏']],
  ['娱乐', 'generic', ['娱乐休闲'], ['娱乐']],
]

/** The built-in vocabulary, used while the service's dictionary is not available. */
export const STATIC_FALLBACK_BRAND_INDUSTRY_OPTIONS: BrandIndustryOption[] = rows.map(
  ([label, source, news_targets, wmedia_targets]) => ({ label, source, news_targets, wmedia_targets }),
)

const targets = (field: 'news_targets' | 'wmedia_targets') => [
  ...new Set(STATIC_FALLBACK_BRAND_INDUSTRY_OPTIONS.flatMap(option => option[field])),
]

export const STATIC_FALLBACK_INDUSTRIES = {
  news_channel_types: targets('news_targets'),
  wmedia_industries: targets('wmedia_targets'),
  brand_industry_options: STATIC_FALLBACK_BRAND_INDUSTRY_OPTIONS,
}
