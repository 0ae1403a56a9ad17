import { mkdirSync, readdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { registerFileRequests } from './file-requests'
import { createTestApplication } from './testing'

const BRAND = '6b8f0c1e-1111-4222-8333-444455556666'
const image = (type: string, text: string) => `data:${type};base64,${Buffer.from(text).toString('base64')}`

function setUp() {
  const userData = temporaryFolder()
  const opened: string[] = []
  const shell: any = {
    async openPath(path: string) {
      if (path.endsWith('broken.md')) throw new Error('没有程序')
      opened.push(path)
    },
  }
  const { application, ask } = createTestApplication({ shell })
  registerFileRequests(application, userData)
  const brandFolder = join(userData, '.materials/brands', BRAND)
  return { ask, opened, brandFolder, materials: join(userData, '.materials') }
}

test('a brand has one logo, in the format that was saved last', async () => {
  const { ask, brandFolder } = setUp()
  const save = (dataUrl?: string) => ask('brands:saveLogo', { brandId: BRAND, dataUrl })
  const logo = async () => (await ask('brands:getLogo', { brandId: BRAND })).data
  expect([await save(), await logo()]).toEqual([{}, null])

  const saved = [
    ['image/png', 'logo.png', 'image/png'],
    ['image/jpeg', 'logo.jpg', 'image/jpeg'],
    ['image/svg+xml', 'logo.svg', 'image/svg+xml'],
    ['image/x-icon', 'logo.png', 'image/png'],
  ]
  for (const [type, file, readAs] of saved) {
    expect(await save(image(type, type))).toEqual({})
    expect(readdirSync(brandFolder)).toEqual([file])
    expect(await logo()).toBe(image(readAs, type))
  }
  for (const wrong of [image('text/plain', 'a'), 'data:image/png,a', 'data:image/png;base64,', 'x'])
    expect((await save(wrong)).error?.message).toBe('Invalid data URL')
  expect(readdirSync(brandFolder)).toEqual(['logo.png'])
  await save('')
  expect(readdirSync(brandFolder)).toEqual([])

  symlinkSync(import.meta.dirname, join(brandFolder, 'logo.png'), 'junction')
  expect((await ask('brands:getLogo', { brandId: BRAND })).error?.message).toBe('Path traversal not allowed')
})

test('files are written whole, read back, and opened only when they are documents', async () => {
  const { ask, materials, opened } = setUp()
  expect(await ask('localfiles:writeText', { path: 'new/a.md', content: '一' })).toEqual({
    data: { success: true },
  })
  expect(await ask('localfiles:readText', { path: 'new/a.md' })).toEqual({ data: '一' })
  expect(readdirSync(join(materials, 'new'))).toEqual(['a.md'])
  utimesSync(join(materials, 'new/a.md'), new Date(), new Date('2100-01-01'))
  expect((await ask('localfiles:readInfo', { path: 'new/a.md' })).data).toEqual({
    exists: true,
    name: 'a.md',
    size: 3,
    mtime: '2100-01-01T00:00:00.000Z',
    birthtime: expect.stringMatching(/^20[2-9]/),
    isFile: true,
    isDirectory: false,
    fullPath: join(materials, 'new/a.md'),
  })
  await ask('localfiles:writeBinary', { path: 'a.svg', dataUrl: image('image/png', 'x') })
  expect((await ask('localfiles:readBinary', { path: 'a.svg' })).data).toEqual({
    dataUrl: image('image/svg+xml', 'x'),
    mime: 'image/svg+xml',
  })

  for (const name of ['run.sh', 'report.PDF', 'settings.json', 'photo.jpg', 'broken.md', 'plain'])
    writeFileSync(join(materials, name), '')
  const failures = [
    ['open', 'run.sh', "validation File type '.sh' is not allowed to be opened externally"],
    ['open', 'plain', "validation File type '.unknown' is not allowed to be opened externally"],
    ['open', 'broken.md', 'internal 没有程序'],
    ['open', 'report.PDF', undefined],
    ['open', 'settings.json', undefined],
    ['open', 'photo.jpg', undefined],
    ['open', 'gone.md', 'not_found File not found'],
    ['readText', 'new', 'not_found File not found'],
    ['delete', 'gone.md', 'not_found File not found'],
    ['delete', 'new', 'internal Internal error'],
  ]
  for (const [action, path, failure] of failures) {
    const { error } = await ask(`localfiles:${action}`, { path })
    expect(error && `${error.code} ${error.message}`, `${action} ${path}`).toBe(failure)
  }
  expect(opened).toEqual(['report.PDF', 'settings.json', 'photo.jpg'].map(name => join(materials, name)))

  for (const [dataUrl, message] of [
    [image('image/svg+xml', 'a'), 'Invalid data URL format'],
    ['data:image/png;base64,', 'Invalid data URL format'],
    ['data:image/png;base64,=', 'Decoded buffer is empty'],
  ])
    expect((await ask('localfiles:writeBinary', { path: 'b.png', dataUrl })).error?.message).toBe(message)
})

test('a listing puts folders first and can omit dot files', async () => {
  const { ask, materials } = setUp()
  const list = async (relDir: string, hideDot?: boolean) => {
    const { data, error } = await ask('fs:listDirChildren', { relDir, hideDot })
    return error?.message ?? data.map(({ kind, relPath }: any) => `${kind} ${relPath}`)
  }
  expect(await list('')).toEqual(['dir channels', 'dir jobs'])
  mkdirSync(join(materials, 'a/.hidden/c'), { recursive: true })
  for (const name of ['a/b.md', 'a/.hidden/d.md']) writeFileSync(join(materials, name), '')
  expect(await list('a')).toEqual(['dir a/.hidden', 'file a/b.md'])
  expect(await list('./a/', true)).toEqual(['file a/b.md'])
  expect(await list('a/.hidden', true)).toEqual(['dir a/.hidden/c', 'file a/.hidden/d.md'])
  expect(await list('nothing')).toEqual([])
  expect(await list('a/b.md')).toBe('Not a directory')
  expect(await list('../')).toBe('Path traversal not allowed')
})

test('job tools are the scripts, listed by name', async () => {
  const { ask, materials } = setUp()
  for (const name of ['b', 'a', 'b']) await ask('tools:saveJob', { name, content: `print("${name}")` })
  for (const name of ['notes.txt', 'tool.PY']) writeFileSync(join(materials, 'jobs/custom', name), '')
  const { data } = await ask('tools:listJob')
  expect(data.map(({ name, size }: any) => [name, size])).toEqual([
    ['a', 10],
    ['b', 10],
  ])
  expect((await ask('tools:saveJob', { name: 'a/b', content: '' })).error?.message).toMatch(
    'illegal characters',
  )
  await ask('tools:deleteJob', { name: 'a' })
  expect((await ask('tools:deleteJob', { name: 'a' })).error).toMatchObject({
    code: 'not_found',
    message: "Tool 'a' not found",
  })
})
