import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { useDesktop } from './support/use-desktop'

const desktop = useDesktop()

test('files written by another program are reported and found, and a runaway pattern harms nothing', async () => {
  const { page, process, exited } = await desktop.open()
  await page.waitForSelector('::-p-text(使用网页登录)')
  const brandId = await page.evaluate(
    async () => (await electronAPI.brands.create({ name: '净泉' })).data!.id,
  )
  const reported = await page.evaluateHandle(async brandId => {
    const names = new Set<string>()
    electronAPI.brands.onBrandFilesChanged((_, { filename }) => names.add(filename))
    await electronAPI.brands.watch(brandId)
    return names
  }, brandId)

  const folder = join(desktop.userDataDir, '.materials/brands', brandId, 'knowledge/reports')
  for (let i = 0; i < 30; i++) writeFileSync(join(folder, `${i}.md`), `每周报告\n${'a'.repeat(5000)}!`)
  const search = () =>
    page.evaluate(brandId => electronAPI.knowledge.search({ brandId, query: '每周报告', limit: 50 }), brandId)
  await expect.poll(async () => (await search()).data?.length).toBe(30)
  await expect.poll(() => reported.evaluate(names => names.size)).toBe(30)

  const findLines = (query: string) =>
    page.evaluate(input => electronAPI.knowledge.globalSearch(input), { brandId, query, useRegex: true })
  expect((await findLines('(a+)+$')).error?.message).toBe('WorkerDeadlockError')
  expect((await findLines('每周')).data).toMatchObject({ success: true, data: { length: 30 } })

  process.kill('SIGTERM')
  expect(await exited).toBe(0)
})
