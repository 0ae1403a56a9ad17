import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { createAgentFiles } from './agent-files'
import { maybeInjectAigcFrontmatter } from './aigc-label'
import { isAllowedFile } from './file-types'
import { RestrictedBackend } from './restricted-backend'

test('only text files are allowed', () => {
  const allowed = ['/a.b/notes', '/Makefile', '/page.SVG', '/.gitignore', '/a.md']
  const refused = ['/a.pdf', '/a.tar.gz', '/a.mdx', '/a.png', '/store.db-wal']
  expect([...allowed, ...refused].filter(path => isAllowedFile(path))).toEqual(allowed)
})

test('the agent changes nothing outside its workspace and lists nothing outside its folders', async () => {
  const root = temporaryFolder()
  const [projectRoot, skillsDir, screenshotsDir] = ['brand', 'skills', 'shots'].map(name => join(root, name))
  for (const folder of [projectRoot, skillsDir, screenshotsDir]) {
    mkdirSync(folder)
    for (const name of ['a.md', 'a.jpg']) writeFileSync(join(folder, name), '原文')
  }
  writeFileSync(join(root, 'secret.md'), '')
  const files = createAgentFiles({ projectRoot, skillsDir, screenshotsDir })

  expect((await files.edit('/skills/a.md', '原文', '改')).error).toContain('编辑 操作在只读模式下被禁止')
  expect((await files.write('/screenshots/b.jpg', '')).error).toContain('写入 操作在只读模式下被禁止')
  expect((await files.read('/screenshots/a.jpg')).error).toContain('扩展名: .jpg')
  expect(await files.uploadFiles([['/skills/a.md', new Uint8Array()]])).toMatchObject([
    { error: 'permission_denied' },
  ])
  expect(await files.downloadFiles(['/a.md', '/a.jpg'])).toMatchObject([{ error: null }, { content: null }])
  expect((await files.glob('*.md')).files?.map(({ path }) => path)).toEqual([
    '/a.md',
    '/screenshots/a.md',
    '/skills/a.md',
  ])
  for (const pattern of ['../*.md', `/${root}/*.md`, `{x,${root}}/*.md`, '.{.,}/*.md'])
    expect(JSON.stringify(await files.glob(pattern))).not.toContain('secret')
})

test('a text in GBK is read correctly and survives an edit', async () => {
  const folder = temporaryFolder()
  // "标题 1\n正文\n"
  writeFileSync(join(folder, 'a.md'), Buffer.from('b1eacce220310ad5fdcec40a', 'hex'))
  const files = new RestrictedBackend(folder)
  expect([(await files.read('/a.md', 1, 1)).content, (await files.read('/a.md')).content]).toEqual([
    '正文',
    '标题 1\n正文\n',
  ])
  await files.edit('/a.md', '题 1', '题 2')
  expect(readFileSync(join(folder, 'a.md'), 'utf8')).toBe('标题 2\n正文\n')
})

const withoutLabel = (text: string) => text.replace(/AIGC: .*\ngenerated_at: "\d{4}-.*Z"/, 'LABEL')

test.each([
  ['a.md', '# 标题', '---\nLABEL\n---\n\n# 标题'],
  ['a.md', '\uFEFF\n---\ntitle: x\nAIGC: "old"\n---\n正文', '\uFEFF\n---\ntitle: x\nLABEL\n---\n正文'],
  ['a.markdown', '---\nnever closed', '---\nLABEL\n---\n\n---\nnever closed'],
  ['a.txt', '正文', '正文'],
])('the label of %s with %j', (path, content, labelled) => {
  expect(withoutLabel(maybeInjectAigcFrontmatter(path, content))).toBe(labelled)
})

test('a labelled file names its producer', async () => {
  const folder = temporaryFolder()
  await new RestrictedBackend(folder, { injectAigcFrontmatter: true }).write('/a.md', '正文')
  const line = /^AIGC: (.*)$/m.exec(readFileSync(join(folder, 'a.md'), 'utf8'))![1]
  const { AIGC } = JSON.parse(JSON.parse(line))
  expect(AIGC).toMatchObject({ Label: '1', ContentProducer: 'Sorvent', PropagateID: AIGC.ProduceID })
})
