import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()

test('with a damaged database and no backup, the window opens and says what to do, and the file is untouched', async () => {
  mkdirSync(desktop.userDataDir)
  const file = join(desktop.userDataDir, 'velmora.db')
  const damaged = Buffer.alloc(8192, 'no database')
  writeFileSync(file, damaged)

  const { page, process, exited } = await desktop.open()
  const shown = async () => JSON.stringify(await page.accessibility.snapshot())
  await expect.poll(shown, { timeout: 30_000 }).toContain('把下面的文件移到别处保存')
  expect(await page.evaluate(() => electronAPI.brands.list())).toMatchObject({ error: { code: 'internal' } })
  process.kill('SIGTERM')
  expect(await exited).toBe(0)
  expect(readFileSync(file)).toEqual(damaged)
})
