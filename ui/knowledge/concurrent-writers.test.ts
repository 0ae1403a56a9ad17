// @vitest-environment jsdom
import { type ChildProcess, fork } from 'node:child_process'
import * as fs from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import { exclusively } from '../../common/exclusively'
import type { RequestChannel } from '../../common/ipc/requests'
import { childPath, KNOWLEDGE_ROOT, type KnowledgePath, readKnowledgePath } from '../../common/knowledge-path'
import type { KnowledgeTreeNode } from '../../common/knowledge-records'
import { registerFileRequests } from '../../main/ipc/file-requests'
import { BRAND, buildThreads, openTestKnowledge } from '../../main/knowledge/testing'
import type { AgentEdit } from '../../worker/files/testing-agent'
import { fakeMain } from '../testing-bridge'

const { deleteFile } = await import('./delete-file-dialog')
const { itemOfPath } = await import('./item-of-path')
const { loadContent, saveContent } = await import('./pane/document-files')
const { treeApi } = await import('./tree/tree-api')
const { draftsOfDocument, followDocuments } = await import('../viewers/editing/drafts')
const { FileSession } = await import('../viewers/editing/file-session')
const { saveAllFiles, settleFiles } = await import('../viewers/editing/unsaved-files')

vi.mock('node:fs', async original => {
  const fs = await original<typeof import('node:fs')>()
  return { ...fs, writeFileSync: vi.fn(fs.writeFileSync), renameSync: vi.fn(fs.renameSync) }
})
const disk = await vi.importActual<typeof fs>('node:fs')

const DOCUMENTS = 10
const ROUNDS = 120
const END = '（末尾）'

interface Document {
  title: string
  path: KnowledgePath
  /** All paths that the document has had. Drafts stay behind when another program renames it. */
  names: KnowledgePath[]
  isDeleted?: boolean
  /** Texts that somebody was told are in the file. */
  inFile: string[]
  /** Texts that the user typed, which are in the file or in a draft. */
  typed: string[]
}

let program: string
beforeAll(async () => {
  program = await buildThreads('worker/files/testing-agent.ts')
})
afterAll(() => fs.rmSync(program, { recursive: true }))

const random = (limit: number) => Math.floor(Math.random() * limit)
const oneOf = <Item>(items: readonly Item[]) => items[random(items.length)]
let lastNumber = 0
const unique = (prefix: string) => `${prefix}${++lastNumber}。`

/** An agent whose process is killed now and then. An edit that was under way then was never reported as done. */
function startAgent(folder: string) {
  const start = () => fork(join(program, 'testing-agent.js'), [folder]).setMaxListeners(0)
  let child = start()
  onTestFinished(() => void child.kill('SIGKILL'))

  const edited = (worker: ChildProcess, edit: AgentEdit) =>
    new Promise<boolean>(resolve => {
      worker.on('message', (reply: { id: number; error?: string }) => {
        if (reply.id === edit.id) resolve(!reply.error)
      })
      worker.once('exit', () => resolve(false))
      worker.send(edit, error => error && resolve(false))
    })
  return {
    edit: (path: string, oldString: string, newString: string) =>
      edited(child, { id: ++lastNumber, path: `/${path}`, oldString, newString }),
    kill() {
      child.kill('SIGKILL')
      child = start()
    },
  }
}

/** Some of the application's writes stop halfway, as on a full disk, and some renames fail. */
function failAtTimes() {
  const { writeFileSync, renameSync } = disk
  vi.mocked(fs.writeFileSync).mockImplementation((file, content, options) => {
    if (random(12)) return writeFileSync(file, content, options)
    writeFileSync(file, content.toString().slice(0, 5))
    throw Object.assign(new Error('No space left'), { code: 'ENOSPC' })
  })
  vi.mocked(fs.renameSync).mockImplementation((from, to) => {
    if (random(20)) return renameSync(from, to)
    throw Object.assign(new Error('Input/output error'), { code: 'EIO' })
  })
  return () => {
    vi.mocked(fs.writeFileSync).mockReset()
    vi.mocked(fs.renameSync).mockReset()
  }
}

test('every text that was reported as stored is there, whoever else works on the same documents', async () => {
  const base = openTestKnowledge()
  onTestFinished(() => base.close())
  registerFileRequests(base.application, base.userDataDir)
  const channels = ['readText', 'readInfo', 'writeText'].map(name => `localfiles:${name}` as RequestChannel)
  const operations = ['renameItem', 'moveItem', 'delete'].map(name => `knowledge:${name}` as RequestChannel)
  for (const channel of [...channels, ...operations])
    fakeMain.handle({
      async [channel](input: object) {
        const { data, error } = await base.request(channel, input)
        if (error) throw new AppError(error.code, error.message, error.details)
        return data
      },
    })

  const documents = Array.from({ length: DOCUMENTS }, (_, n): Document => {
    const path = readKnowledgePath(`${n % 2 ? 'knowledge' : 'notes'}/${n}.md`)
    base.write(path.replace('knowledge/', ''), `# 文档 ${n}\n${END}`)
    return { title: `# 文档 ${n}`, path, names: [path], inFile: [], typed: [] }
  })
  const placeOf = (path: KnowledgePath) => base.knowledge.folderOf(BRAND).absolute(path)
  const pick = () => oneOf(documents.filter(({ isDeleted }) => !isDeleted))
  const newPath = () =>
    childPath(
      oneOf([KNOWLEDGE_ROOT, ...['notes', 'knowledge'].map(readKnowledgePath)]),
      `n${++lastNumber}.md`,
    )
  const moveTo = (document: Document, path: KnowledgePath) => {
    document.path = path
    document.names.push(path)
  }
  /** Former paths at which the editor has put text whose document another program had renamed meanwhile. */
  const recreated = new Set<KnowledgePath>()
  const follow = () => followDocuments({ brandId: BRAND, moves: base.moves.splice(0) })

  async function type(document: Document) {
    const item = itemOfPath(BRAND, document.path)
    const session = new FileSession({
      ...draftsOfDocument(BRAND, item.file_path),
      fileType: 'md',
      readOnly: false,
      autoSaveDelay: 5,
      onLoad: () => loadContent(item),
      async onSave(text, expected) {
        await saveContent(item, text, expected)
        if (expected === undefined) recreated.add(item.file_path)
      },
    })
    const close = session.open()
    await session.flushSave()
    const text = session.getCurrentContent()
    // The other program may have been halfway through writing the file.
    if (text?.endsWith(END)) {
      const typed = unique('用户')
      session.change(text.replace('\n', `\n${typed}\n`))
      document.typed.push(typed)
      await delay(random(10))
      if (random(2) && (await session.flushSave())) document.inFile.push(typed)
      else if (random(2)) await session.takeFileVersion()
    }
    close()
  }

  const user = async () => {
    const document = pick()
    const nodeOf = ({ path }: Document) => ({ kind: 'file', path }) as KnowledgeTreeNode
    const action = random(30)
    if (action > 8) return type(document)
    const path = newPath()
    const name = path.slice(path.lastIndexOf('/') + 1)
    try {
      if (action > 4) {
        await settleFiles()
        await treeApi.rename(BRAND, nodeOf(document), name)
        moveTo(
          document,
          childPath(document.path.slice(0, document.path.lastIndexOf('/')) as KnowledgePath, name),
        )
      } else if (action > 0) {
        await settleFiles()
        const folder = path.slice(0, path.lastIndexOf('/')) as KnowledgePath
        const node = nodeOf(document)
        await treeApi.move(BRAND, node, folder)
        // When it already was in this folder, the other program may have renamed it meanwhile.
        if (document.path === node.path)
          moveTo(document, childPath(folder, document.path.slice(document.path.lastIndexOf('/') + 1)))
      } else if (documents.filter(({ isDeleted }) => isDeleted).length < 3) {
        await saveAllFiles()
        await deleteFile(itemOfPath(BRAND, document.path))
        document.isDeleted = true
      }
    } catch {
      // The user was told that nothing changed.
    }
    follow()
  }

  const agent = startAgent(base.knowledge.folderOf(BRAND).brandDir)
  const agentTurn = async () => {
    if (!random(25)) agent.kill()
    await Promise.all(
      Array.from({ length: 3 }, async () => {
        const document = pick()
        const added = unique('助手')
        if (await agent.edit(document.path, END, `${added}\n${END}`)) document.inFile.push(added)
      }),
    )
  }

  const otherProgram = async () => {
    await delay(random(10))
    const document = pick()
    // No program can tell when another one is about to replace a file, so this one waits for its turn, too.
    exclusively(() => {
      const file = placeOf(document.path)
      if (!disk.existsSync(file)) return
      if (random(6)) {
        const added = unique('程序')
        disk.writeFileSync(file, disk.readFileSync(file, 'utf8').replace(END, `${added}\n${END}`))
        document.inFile.push(added)
      } else {
        const path = newPath()
        disk.renameSync(file, placeOf(path))
        moveTo(document, path)
      }
    })
  }

  const stopFailing = failAtTimes()
  const repeat = async (turn: () => Promise<void>) => {
    for (let round = 0; round < ROUNDS; round++) await turn()
  }
  await Promise.all([user, agentTurn, otherProgram].map(repeat))
  stopFailing()
  await saveAllFiles()

  const drafts = (names: KnowledgePath[]) =>
    names
      .map(path =>
        JSON.stringify(
          localStorage.getItem(
            `velmora-draft:knowledge:${encodeURIComponent(draftsOfDocument(BRAND, path).fileKey)}`,
          ),
        ),
      )
      .join()
  const stored = documents.flatMap(({ inFile }) => inFile).join()
  for (const writer of ['用户', '助手', '程序']) expect(stored).toContain(writer)
  const live = documents.filter(({ isDeleted }) => !isDeleted)
  for (const { title, path, names, inFile, typed } of live) {
    const text = disk.readFileSync(placeOf(path), 'utf8')
    expect(text.startsWith(`${title}\n`) && text.endsWith(END)).toBe(true)
    const copies = names
      .filter(name => recreated.has(name))
      .map(name => disk.readFileSync(placeOf(name), 'utf8'))
    const inFiles = [text, ...copies].join()
    expect(inFile.filter(part => !inFiles.includes(part))).toEqual([])
    expect(typed.filter(part => !inFiles.includes(part) && !drafts(names).includes(part))).toEqual([])
  }
  const files = await base.knowledge.folderOf(BRAND).listFiles(KNOWLEDGE_ROOT, () => true)
  expect(files.sort()).toEqual([...live.map(({ path }) => path), ...recreated].sort())
})
