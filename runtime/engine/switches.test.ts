import { expect, test } from 'vitest'
import { mergeSwitches, toArguments } from './switches'

test('joins feature lists, replaces other values and strips quality values from languages', () => {
  const merged = mergeSwitches(
    { 'disable-features': 'A,B', lang: 'en', headless: true },
    { 'disable-features': 'C', lang: 'zh-CN', 'accept-lang': 'zh-CN,zh;q=0.9,en;q=0.8' },
  )
  expect(toArguments(merged)).toEqual([
    '--disable-features=A,B,C',
    '--lang=zh-CN',
    '--headless',
    '--accept-lang=zh-CN,zh,en',
  ])
})
