import { expect, test } from 'vitest'
import { TitleNormalizer } from './title-normalizer'

const { cleanSegment, filterDomainNoise, matchTitle, meetsEntropyThreshold, splitSegments } = TitleNormalizer

const article = '家用净水器的长期使用体验'
test.each<[published: string, reference: string, confidence: number | null]>([
  [article, `${article} - 搜狐`, 1],
  [article, '《家用净水器》的长期使用体验！_Example', 1],
  [article, '家用净水器的长期使用…', 0.95],
  [article, '家用净水器的…', null],
  [`${article} | 第二篇`, `${article} - 搜狐`, null],
  ['净水器推荐', '净水器推荐', null],
  ['2024十大净水器品牌', '2024十大净水器品牌', null],
  ['十大净水器品牌 - 家用推荐', '十大净水器品牌 - 家用推荐', 1],
  ['2024十大净水器品牌 - 选购要点与避坑', '2024十大净水器品牌 - 选购要点与避坑 - 知乎', 1],
  ['知乎', '知乎', null],
  ['ＡＢＣ净水器深度体验报告', 'abc净水器深度体验报告', 1],

  [`${article} - ${article}`, article, null],
  [`${article} - ${article}`, `${article} / 第二篇 / ${article}`, 1],
  ['', article, null],
  ['//////////////', '//////////////', null],
])('%s is found in %s: %s', (published, reference, confidence) => {
  expect(matchTitle(published, reference, 'example.com')).toEqual(confidence && { isMatch: true, confidence })
})

test('titles are cut at delimiters', () => {
  expect(splitSegments('- A---B： C，D？ 搜狐|')).toEqual(['A', 'B', 'C，D', '搜狐'])
  expect(splitSegments('Wi-Fi')).toEqual(['Wi', 'Fi'])
  expect(splitSegments(null)).toEqual([])
  const spaces = ' '.repeat(500_000)
  expect(splitSegments(`A${spaces}B`)).toEqual([`A${spaces}B`])
})

test('a cleaned title is lower case, without punctuation or spaces', () => {
  expect(cleanSegment(' 《Ｗｉ－Ｆｉ》 7、路由器（第2版）… ')).toBe('wi-fi7、路由器第2版')
  expect(cleanSegment(undefined)).toBe('')
})

test('site names are dropped unless nothing else is left', () => {
  expect(filterDomainNoise(['体验', 'EXAMPLE', '《知乎》', '！'], 'example.com.cn')).toEqual(['体验'])
  expect(filterDomainNoise(['知乎', 'x'], 'x.com')).toEqual(['知乎', 'x'])
  expect(meetsEntropyThreshold(article, [])).toBe(true)
})
