import { existsSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { engineSwitches, mergeSwitches, toArguments } from './switches'

vi.mock('node:fs', { spy: true })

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

test.runIf(process.platform === 'linux').each([true, false])(
  'the graphics card is used where there is one: %s',
  hasCard => {
    vi.mocked(existsSync).mockReturnValue(hasCard)
    expect('disable-gpu' in engineSwitches({})).toBe(!hasCard)
  },
)
