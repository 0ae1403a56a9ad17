import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { changeFile, replaceByCopy, replaceFile } from './files'

vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, renameSync: vi.fn(fs.renameSync) }
})

test.each([
  { code: 'EPERM', failures: 3, content: 'new' },
  { code: 'EPERM', failures: 20, content: 'old', reason: '文件可能正被其他程序使用' },
  { code: 'ENOSPC', failures: 1, content: 'old', reason: 'ENOSPC' },
])('after $failures renames that fail with $code the file is $content', test => {
  const { code, failures, content, reason } = test
  const folder = mkdtempSync(join(tmpdir(), 'files-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'a.txt')
  vi.mocked(renameSync).mockReset()
  replaceFile(file, 'old')
  for (let i = 0; i < failures; i++)
    vi.mocked(renameSync).mockImplementationOnce(() => {
      throw Object.assign(new Error(code), { code })
    })

  if (content === 'new') replaceFile(file, 'new')
  else expect(() => replaceFile(file, 'new')).toThrow(reason)
  expect([readdirSync(folder), readFileSync(file, 'utf8')]).toEqual([['a.txt'], content])
})

test('a change is made anew when another program has written the file in the meantime', () => {
  const folder = mkdtempSync(join(tmpdir(), 'files-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'a.txt')
  const others = ['one', 'one two']
  changeFile(file, content => {
    const other = others.shift()
    if (other) writeFileSync(file, other)
    return `${content ?? ''}!`
  })
  expect([readdirSync(folder), readFileSync(file, 'utf8')]).toEqual([['a.txt'], 'one two!'])
})

test('a file is replaced by a whole copy, or not at all', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'files-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const [source, copy] = [join(folder, 'a.txt'), join(folder, 'b.txt')]
  writeFileSync(source, 'new')
  writeFileSync(copy, 'old and longer')
  await replaceByCopy(copy, source)
  const contents = () => [readdirSync(folder), readFileSync(source, 'utf8'), readFileSync(copy, 'utf8')]
  expect(contents()).toEqual([['a.txt', 'b.txt'], 'new', 'new'])

  vi.mocked(renameSync).mockImplementationOnce(() => {
    throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' })
  })
  await expect(replaceByCopy(copy, source)).rejects.toThrow('ENOSPC')
  expect(contents()).toEqual([['a.txt', 'b.txt'], 'new', 'new'])
})
