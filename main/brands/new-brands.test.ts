import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { getBrandDir } from '../base/user-data'
import { AppSettingsRepo } from '../db/app-settings-repo'
import { openTestDatabase } from '../db/testing'
import { NewBrands } from './new-brands'

const BRAND = '6b8f0c1e-1111-4222-8333-444455556666'

test('the next start imports the files that are left, and names one that has disappeared', async () => {
  const userDataDir = temporaryFolder()
  const db = openTestDatabase()
  const settings = new AppSettingsRepo(() => db)
  const filePaths = ['a.md', 'b.md', 'c.md'].map(name => join(userDataDir, name))
  for (const path of filePaths) writeFileSync(path, '')
  mkdirSync(getBrandDir(userDataDir, BRAND), { recursive: true })
  const stored: string[] = []
  const start = (index: () => Promise<void>) =>
    new NewBrands({
      userDataDir,
      settings,
      importFile(brandId, path, beforeNaming) {
        beforeNaming([basename(path)])
        writeFileSync(join(getBrandDir(userDataDir, brandId), basename(path)), '')
        stored.push(basename(path))
        return index()
      },
    })

  const interrupted = start(() => new Promise(() => {}))
  interrupted.add(BRAND, { filePaths, admitFile() {} })
  void interrupted.importFiles(BRAND)
  expect(interrupted.find(BRAND)).toMatchObject({ isImporting: true })
  rmSync(filePaths[1])

  const next = start(async () => {})
  next.resume()
  await expect
    .poll(() => next.find(BRAND))
    .toMatchObject({
      isImporting: false,
      failedFiles: [{ identifier: 'b.md', error: { code: 'not_found' } }],
    })
  expect(stored).toEqual(['a.md', 'c.md'])
})
