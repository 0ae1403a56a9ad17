import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import {
  consumeDialogSelectedPath,
  forgetDialogSelectedPaths,
  registerDialogSelectedPath,
  validateImportFile,
} from './dialog-files'

const folder = mkdtempSync(join(tmpdir(), 'import-'))
afterAll(() => rmSync(folder, { recursive: true }))

test('a chosen file can be imported once, however late, as long as the page lasts', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const take = () => consumeDialogSelectedPath('/a.md')
  expect(take).toThrow('File was not selected via dialog')
  registerDialogSelectedPath('/a.md')
  vi.advanceTimersByTime(24 * 3_600_000)
  take()
  expect(take).toThrow('File was not selected via dialog')

  registerDialogSelectedPath('/a.md')
  forgetDialogSelectedPaths()
  expect(take).toThrow('File was not selected via dialog')
})

test.each<[string, number | undefined, string?, object?]>([
  ['REPORT.PDF', 20 * 1024 * 1024],
  ['large.md', 20 * 1024 * 1024 + 1, 'file_too_large File exceeds size limit', { limitMB: 20 }],
  ['run.sh', 1, 'validation Unsupported file type: .sh'],
  ['notes', 1, 'validation Unsupported file type: .unknown'],
  ['gone.txt', undefined, 'not_found File not found', { filename: 'gone.txt' }],
])('importing %s of %s bytes', (name, size, failure, details) => {
  const path = join(folder, name)
  if (size) {
    writeFileSync(path, '')
    truncateSync(path, size)
  }
  let error: any
  try {
    validateImportFile(path)
  } catch (thrown) {
    error = thrown
  }
  expect(error && `${error.code} ${error.message}`).toBe(failure)
  expect(error?.details).toEqual(details)
})
