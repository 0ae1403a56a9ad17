/*
 * Runs the agent's file backends on real temporary folders and compares two things: the result
 * that the model reads and what is left on disk. Refusals and failures come back as error results,
 * so the tests inspect `error` instead of expecting a throw. One test goes through
 * `createAgentFiles` to cover the routes between folders, while others use a single
 * `RestrictedBackend` or the label function alone. Failing disks and other platforms are simulated
 * by replacing `writeFileSync` for one call or `process.platform` for one test.
 */
import * as fs from 'node:fs'
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../service/testing'
import { createAgentFiles } from './agent-files'
import { maybeInjectAigcFrontmatter } from './aigc-label'
import { isAllowedFile } from './file-types'
import { RestrictedBackend } from './restricted-backend'

// With `spy`, the functions of node:fs still do their real work until a test replaces one of them.
vi.mock('node:fs', { spy: true })

test('only text files are allowed', () => {
  // Only the last part of a path counts, so the dot in "/a.b/notes" makes no extension. Upper case
  // makes no difference.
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
  // Windows creates a junction without special rights. Other systems ignore this argument and make
  // an ordinary link.
  symlinkSync(root, join(projectRoot, 'linked'), 'junction')
  const files = createAgentFiles({ projectRoot, skillsDir, screenshotsDir })

  expect((await files.edit('/skills/a.md', '原文', '改')).error).toContain('编辑 操作在只读模式下被禁止')
  expect((await files.write('/screenshots/b.jpg', '')).error).toContain('写入 操作在只读模式下被禁止')
  expect((await files.read('/screenshots/a.jpg')).error).toContain('扩展名: .jpg')
  expect(await files.uploadFiles([['/skills/a.md', new Uint8Array()]])).toMatchObject([
    { error: 'permission_denied' },
  ])
  // A refused file keeps its place in the list, because results are paired with paths by position.
  expect(await files.downloadFiles(['/a.md', '/a.jpg'])).toMatchObject([{ error: null }, { content: null }])
  expect((await files.glob('*.md')).files?.map(({ path }) => path)).toEqual([
    '/a.md',
    '/screenshots/a.md',
    '/skills/a.md',
  ])
  // The link itself lies inside the brand's folder, so only resolving it shows that these paths
  // lead out.
  const throughLink = [
    files.write('/linked/new.md', ''),
    files.edit('/linked/secret.md', '', '改'),
    files.read('/linked/secret.md'),
    files.ls('/linked'),
    files.grep('', '/linked'),
  ]
  for (const { error } of await Promise.all(throughLink))
    expect(error).toContain('Path traversal not allowed')
  expect(existsSync(join(root, 'new.md'))).toBe(false)
  // The second and third patterns are refused at once. The others contain no plain ".." or leading
  // absolute path, so the filter on the results has to hold: ".{.,}" becomes ".." only when the
  // braces are expanded.
  for (const pattern of ['linked/*.md', '../*.md', `/${root}/*.md`, `{x,${root}}/*.md`, '.{.,}/*.md'])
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
  // The edit saves the whole file as UTF-8, not only the changed passage.
  await files.edit('/a.md', '题 1', '题 2')
  expect(readFileSync(join(folder, 'a.md'), 'utf8')).toBe('标题 2\n正文\n')
})

test('an edit changes only the passage that it names, and otherwise says why it cannot', async () => {
  const folder = temporaryFolder()
  const files = new RestrictedBackend(folder)
  const text = '台灯 10 元\n台灯 20 元\n'
  await files.write('/a.md', text)
  const read = () => readFileSync(join(folder, 'a.md'), 'utf8')
  for (const [path, passage, reason] of [
    ['/a.md', '台灯', 'appears 2 times'],
    ['/a.md', '台灯 30 元', 'String not found'],
    ['/a.md', '', 'cannot be empty'],
    ['/b.md', '台灯', "'/b.md' not found"],
  ]) {
    const { error } = await files.edit(path, passage, '改')
    expect(error).toContain(reason)
  }
  expect((await files.write('/a.md', '覆盖')).error).toContain('already exists')
  // The failed edit of "/b.md" must not have created it.
  expect([readdirSync(folder), read()]).toEqual([['a.md'], text])

  // In a `String.replace` replacement, "$&" would insert the matched text. Here it must arrive
  // literally.
  expect(await files.edit('/a.md', '20 元', '$& 元')).toEqual({ path: '/a.md', occurrences: 1 })
  expect(await files.edit('/a.md', '台灯', '吊灯', true)).toEqual({ path: '/a.md', occurrences: 2 })
  expect(read()).toBe('吊灯 10 元\n吊灯 $& 元\n')
})

test.each(['\n', '\r\n'])('edits of one turn all reach a file whose lines end in %j', async lineEnd => {
  const folder = temporaryFolder()
  const files = new RestrictedBackend(folder)
  // Each entry spans two lines joined by "\n", so with "\r\n" in the file a passage is found only
  // after its line ends are converted.
  const lines = Array.from({ length: 20 }, (_, n) => `第 ${n} 行\n正文 ${n}。`)
  writeFileSync(join(folder, 'a.md'), lines.join('\n').replaceAll('\n', lineEnd))
  // The edits start without waiting for each other. If two worked from the same old text, the
  // later write would undo the earlier one.
  const edits = lines.map((line, n) => files.edit('/a.md', line, `改过的第 ${n} 行\n${'长'.repeat(500)}`))
  expect((await Promise.all(edits)).map(({ error }) => error)).toEqual(lines.map(() => undefined))
  const text = readFileSync(join(folder, 'a.md'), 'utf8')
  expect(text.split(lineEnd)).toEqual(lines.flatMap((_, n) => [`改过的第 ${n} 行`, '长'.repeat(500)]))
})

test('a write that fails halfway leaves the document as it was, and the model is told', async () => {
  const folder = temporaryFolder()
  const files = new RestrictedBackend(folder)
  await files.write('/a.md', '原文')
  const { writeFileSync: write } = await vi.importActual<typeof fs>('node:fs')
  const failHalfway: typeof write = (file, content) => {
    write(file, String(content).slice(0, 2))
    throw new Error('ENOSPC: no space left on device')
  }
  // These are functions so that each attempt starts only after its own failure has been set up.
  const outcomes = [
    () => files.edit('/a.md', '原文', '很长的新文字'),
    () => files.write('/b.md', '很长的新文字'),
    () => files.uploadFiles([['/a.md', Buffer.from('很长的新文字')]]),
  ].map(attempt => {
    // Lasts for one write. The attempt reaches that write before it returns its promise, so the
    // next failure cannot be used up early.
    vi.mocked(fs.writeFileSync).mockImplementationOnce(failHalfway)
    return attempt()
  })
  // An upload reports only "permission_denied", whatever the cause, while the other two pass on
  // the disk's message.
  expect(
    JSON.stringify(await Promise.all(outcomes)).match(/"error":"(Error: ENOSPC|permission)/g),
  ).toHaveLength(3)
  // Neither a partial "/b.md" nor a temporary file may remain.
  expect([readdirSync(folder), readFileSync(join(folder, 'a.md'), 'utf8')]).toEqual([['a.md'], '原文'])
})

// The long name has 90 characters but takes 270 bytes in UTF-8, more than the 255 that Linux file
// systems commonly allow.
test.each([
  ['win32', '价格:2026', '名称不能包含'],
  ['linux', '长'.repeat(90), '名称太长'],
])(
  'on %s the model is told which name cannot be used, for files and folders',
  async (system, name, reason) => {
    const folder = temporaryFolder()
    const { platform } = process
    onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }))
    Object.defineProperty(process, 'platform', { value: system })
    const files = new RestrictedBackend(folder)
    // The name is tried as a file and as a folder, because a write also creates missing folders.
    for (const path of [`/${name}.md`, `/${name}/a.md`])
      expect((await files.write(path, '正文')).error).toMatch(
        new RegExp(`无法使用名称“${name}(\\.md)?”：${reason}`),
      )
    expect(readdirSync(folder)).toEqual([])
  },
)

/**
 * The label holds a random ID and the current time, so both lines are replaced by a fixed word
 * before comparing.
 */
const withoutLabel = (text: string) => text.replace(/AIGC: .*\ngenerated_at: "\d{4}-.*Z"/, 'LABEL')

// An earlier label is replaced while other fields and the byte order mark stay. An unclosed block,
// or one that is ordinary text between two rules, counts as content and gets a new front matter
// above it.
test.each([
  ['a.md', '# 标题', '---\nLABEL\n---\n\n# 标题'],
  ['a.md', '\uFEFF\n---\ntitle: x\nAIGC: "old"\n---\n正文', '\uFEFF\n---\ntitle: x\nLABEL\n---\n正文'],
  ['a.markdown', '---\nnever closed', '---\nLABEL\n---\n\n---\nnever closed'],
  ['a.md', '---\n\nQ: 怎么选？\n\n---\n正文', '---\nLABEL\n---\n\n---\n\nQ: 怎么选？\n\n---\n正文'],
  ['a.txt', '正文', '正文'],
])('the label of %s with %j', (path, content, labelled) => {
  expect(withoutLabel(maybeInjectAigcFrontmatter(path, content))).toBe(labelled)
})

test('a labelled file names its producer', async () => {
  const folder = temporaryFolder()
  await new RestrictedBackend(folder, { injectAigcFrontmatter: true }).write('/a.md', '正文')
  const line = /^AIGC: (.*)$/m.exec(readFileSync(join(folder, 'a.md'), 'utf8'))![1]
  // Parsed twice, because the label is JSON text stored inside a quoted string.
  const { AIGC } = JSON.parse(JSON.parse(line))
  expect(AIGC).toMatchObject({ Label: '1', ContentProducer: 'Sorvent', PropagateID: AIGC.ProduceID })
})
