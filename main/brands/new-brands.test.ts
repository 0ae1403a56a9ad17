import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { AppError } from '../../common/app-error'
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

test('what could not be kept of the chosen material is named until the setup ends', async () => {
  const userDataDir = temporaryFolder()
  const db = openTestDatabase()
  const filePaths = ['refused.exe', 'damaged.pdf', 'a.md'].map(name => join(userDataDir, name))
  for (const path of filePaths) writeFileSync(path, '文字')
  const brandDir = getBrandDir(userDataDir, BRAND)
  mkdirSync(brandDir, { recursive: true })
  const begun: string[] = []
  const newBrands = new NewBrands({
    userDataDir,
    settings: new AppSettingsRepo(() => db),
    async importFile(_, path, beforeNaming) {
      begun.push(basename(path))
      if (path.endsWith('.md')) return
      beforeNaming(['damaged.pdf', '_parsed_damaged.pdf.md'])
      writeFileSync(join(brandDir, 'damaged.pdf'), '')
      throw new AppError('parse_failed', '文件已损坏', { type: 'corrupted_file' })
    },
  })
  const admitFile = (path: string) => {
    if (path.endsWith('.exe')) throw new AppError('validation', 'Unsupported file type: .exe')
  }
  newBrands.add(BRAND, { logo: 'no picture', filePaths, admitFile })
  await newBrands.importFiles(BRAND)
  const failed = (index: number, code: string, message: string, details = {}) => ({
    identifier: basename(filePaths[index]),
    error: { code, message, details: { ...details, fileName: basename(filePaths[index]), fileSize: 6 } },
    context: { filePath: filePaths[index] },
  })
  expect(newBrands.find(BRAND)).toEqual({
    isImporting: false,
    hasLogoFailed: true,
    failedFiles: [
      failed(0, 'validation', 'Unsupported file type: .exe'),
      failed(1, 'parse_failed', '文件已损坏', { type: 'corrupted_file' }),
    ],
  })
  expect([begun, readdirSync(brandDir)]).toEqual([['damaged.pdf', 'a.md'], []])
  newBrands.remove(BRAND)
  expect(newBrands.find(BRAND)).toBeNull()
})
