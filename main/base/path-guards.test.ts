import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, sep } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { KnowledgePath } from '../../common/knowledge-path'
import { resolveAccountPath, resolveLocalPath, validateBrandKnowledgePath } from './path-guards'

const BRAND = '6b8f0c1e-1111-4222-8333-444455556666'
const OTHER = BRAND.replace('6b', '7c')
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'guards-')))
const materials = join(folder, 'data/.materials')
const brand = join(materials, 'brands', BRAND)
const userData = join(folder, 'data')
afterAll(() => rmSync(folder, { recursive: true }))

for (const path of [join(brand, 'knowledge'), join(materials, 'brands', OTHER), join(userData, 'accounts/a')])
  mkdirSync(path, { recursive: true })
writeFileSync(join(folder, 'outside.md'), '')
for (const [name, target] of [
  ['out', folder],
  ['dangling', join(folder, 'missing')],
  ['chain', 'dangling'],
  ['loop', 'loop'],
  ['inner', 'knowledge'],
])
  symlinkSync(target, join(brand, name), 'junction')
// A brand's folder may be a link to another disk.
symlinkSync(brand, join(materials, 'brands', BRAND.toUpperCase()), 'junction')

const traversal = 'Path traversal not allowed'
const absolute = 'Absolute paths are not allowed'

test.each([
  [`brands/${BRAND}/logo.png`, `${brand}/logo.png`],
  [`file:///C:/Users/x/.materials/brands/${BRAND}/knowledge/a%20b.md`, `${brand}/knowledge/a b.md`],
  [`\\brands\\${BRAND}\\knowledge\\100%.md`, `${brand}/knowledge/100%.md`],
  [`brands/${BRAND}/new/deep/er/a.md`, `${brand}/new/deep/er/a.md`],
  [`brands/${BRAND}/inner/a.md`, `${brand}/knowledge/a.md`],
  [`brands/${BRAND.toUpperCase()}/a.md`, `${brand}/a.md`],
  ['brands', `${materials}/brands`],
  ['', materials],
  ['brands/abc/logo.png', 'Invalid brand ID format'],
  ['../other.txt', traversal],
  ['brands/../../velmora.db', 'Invalid brand ID format'],
  ['../.materials-copy/a', traversal],
  [`brands/${BRAND}/../${OTHER}/a.md`, traversal],
  [`brands/${BRAND}/out/outside.md`, traversal],
  [`brands/${BRAND}/out/new/deep/a.md`, traversal],
  [`brands/${BRAND}/dangling`, traversal],
  [`brands/${BRAND}/dangling/new/a.md`, traversal],
  [`brands/${BRAND}/chain`, traversal],
  [`brands/${BRAND}/loop`, traversal],
  [`brands/${BRAND}/a\0.md`, traversal],
  ['/tmp/a.md', absolute],
  ['file:///tmp/a.md', absolute],
])('resolves a path sent by the page: %s', (path, result) => {
  expect(outcome(() => resolveLocalPath(userData, path))).toBe(local(result))
})

test.each([
  ['accounts/a/chat-index.json', `${userData}/accounts/a/chat-index.json`],
  ['accounts\\a\\workspace-store.json', `${userData}/accounts/a/workspace-store.json`],
  ['accounts/b/refresh-token.json', traversal],
  ['notes.json', `${materials}/notes.json`],
  ['accounts/../active-account.json', traversal],
  ['accounts/a/../../velmora.db', traversal],
  ['/etc/passwd', absolute],
])("resolves the path of an account's file: %s", (path, result) => {
  expect(outcome(() => resolveAccountPath(userData, path, 'a'))).toBe(local(result))
})

test.each([
  ['knowledge/materials/new/a.md', undefined],
  ['knowledge/../logo.png', undefined],
  [`knowledge/../../${OTHER}/knowledge`, traversal],
  ['knowledge/../out', traversal],
])("resolves a path in a brand's knowledge base: %s", (path, result) => {
  expect(outcome(() => validateBrandKnowledgePath(userData, BRAND, path as KnowledgePath))).toBe(result)
})

const local = (path: string) => path.replaceAll('/', sep)

function outcome(run: () => unknown) {
  try {
    return run()
  } catch (error) {
    return (error as Error).message
  }
}
