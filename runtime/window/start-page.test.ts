import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { StartPage } from './start-page'

test('the next start begins with the background that the page had last, if it is opaque', async () => {
  const file = join(temporaryFolder(), 'background')
  const start = () => Object.assign(new StartPage('试验', () => file), { defaultBackground: 'rgb(1, 2, 3)' })
  start().rememberBackground('rgba(0, 0, 0, 0)')
  expect(start().html).toContain('rgb(1, 2, 3)')
  expect(existsSync(file)).toBe(false)
  start().rememberBackground('rgb(20, 20, 20)')
  await expect.poll(() => start().html).toContain('rgb(20, 20, 20)')
})
