import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { renderToStaticMarkup } from 'react-dom/server'
import { describe, expect, test } from 'vitest'
import { hasText, lookupIn, StrongText, text } from './texts'

type Table = Record<string, string>
const table = (language: string, namespace: string): Table =>
  JSON.parse(readFileSync(join(import.meta.dirname, 'locales', language, `${namespace}.json`), 'utf8'))

const marks = (text: string) => text.match(/\{\{\w+\}\}|<\/?strong>/g)?.sort() ?? []

describe.each(['common', 'workspace', 'login'])('the tables of %s', namespace => {
  const chinese = table('zh-CN', namespace)

  test.each(['en-US', 'zh-TW'])('%s has no other keys, placeholders and markup', language => {
    const other = table(language, namespace)
    expect(Object.keys(other)).toEqual(Object.keys(chinese).filter(key => key in other))
    for (const [key, text] of Object.entries(other))
      expect([key, marks(text)]).toEqual([key, marks(chinese[key])])
  })

  test('the English tables are in English', () => {
    const withChinese = Object.entries(table('en-US', namespace)).filter(([, text]) =>
      /\p{sc=Han}/u.test(text),
    )
    expect(withChinese).toEqual([])
  })
})

describe('lookup', () => {
  const t = text('login', 'common')

  test.each([
    ['first namespace first', t('privacyPolicy'), '《隐私政策》'],
    ['then the next', t('appName'), 'Sorvent'],
    ['a named namespace alone', text('workspace')('common:cancel'), '取消'],
    ['values', text('common')('time.minutesAgo', { count: 1 }), '1 分钟前'],
    [
      'a value is no command',
      text('common')('networkError', { message: '{{x}}', lng: 'en-US' }),
      '网络请求失败: {{x}}',
    ],
    [
      'a value that is missing',
      text('workspace')('browser.takeoverPrompt', { reason: undefined }),
      '请接管控制：',
    ],
    ['default text', text('workspace')('common:confirmDelete', '确认删除'), '确认删除'],
    ['default text with values', t('none', '删除「{{name}}」', { name: 'A' }), '删除「A」'],
    ['a group is no text', t('errors', 'errors'), 'errors'],
    ['nor is what every object has', t('constructor', '无'), '无'],
  ])('%s', (_, shown, expected) => {
    expect(shown).toBe(expected)
  })

  test('a text that a language lacks is shown in Chinese', () => {
    const taiwan = lookupIn({ common: table('zh-TW', 'common') }, { common: table('zh-CN', 'common') }).text(
      'common',
    )
    expect([taiwan('signOut'), taiwan('ipcError.handler_error')]).toEqual([
      '登出',
      '任务执行出错，请稍后重试',
    ])
    expect([hasText('ipcError.timeout'), hasText('ipcError.unheard_of')]).toEqual([true, false])
  })

  test('only the tags of the text become bold', () => {
    const name = '<strong>A</strong>&{{name}}'
    const shown = renderToStaticMarkup(
      <StrongText text={text('common')('brandClaimDescription')} values={{ name }} />,
    )
    expect(shown).toContain(
      '「<strong class="font-semibold text-foreground">&lt;strong&gt;A&lt;/strong&gt;&amp;{{name}}</strong>」',
    )
  })
})
