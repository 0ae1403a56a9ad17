import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync, unlinkSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname, posix } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { AppError } from '../../common/app-error'
import { errorMessage } from '../../common/error-message'
import { exclusively } from '../../common/exclusively'
import { assertWritableFileName, shortenFileName } from '../../common/file-names'
import { changeFile, renameWithRetry, retryWhileInUse, statIfThere } from '../../common/files'
import type { WindowEvents } from '../../common/ipc/events'
import { companionName, isSystemFile, isSystemFolder } from '../../common/knowledge'
import { childPath, isBelow, type KnowledgePath, movedPath, parentPath } from '../../common/knowledge-path'
import type { ConflictResolution, KnowledgeItemSummary, MoveResult } from '../../common/knowledge-records'
import type { KnowledgeItem } from '../../common/schemas/knowledge-items'
import { log } from '../base/log'
import type { KnowledgeRepo } from '../db/knowledge-repo'
import { type DocumentIndexer, updateIndex } from './document-indexer'
import { findFreeName, isMissing, type KnowledgeFolder } from './folder'
import { complete, itemTypeOf, summarize } from './item-records'

interface Move {
  from: KnowledgePath
  to: KnowledgePath
}

/**
 * Creates, renames, moves and deletes in one brand's knowledge folder. The disk changes first, the index second. An
 * imported document takes its companion along, so that its text is found under its own name and only while it exists.
 */
export class FileOperations {
  readonly #folder: KnowledgeFolder
  readonly #repo: KnowledgeRepo
  readonly #indexer: DocumentIndexer
  readonly #report: (moves: WindowEvents['knowledge:moved']['moves']) => void

  /** `report` is told of every file and folder that got another path or was deleted, before the index follows. */
  constructor(
    folder: KnowledgeFolder,
    repo: KnowledgeRepo,
    indexer: DocumentIndexer,
    report: (moves: WindowEvents['knowledge:moved']['moves']) => void,
  ) {
    this.#folder = folder
    this.#repo = repo
    this.#indexer = indexer
    this.#report = report
  }

  async create(
    fields: Pick<KnowledgeItem, 'file_path' | 'item_type' | 'title'>,
    content: string,
  ): Promise<KnowledgeItemSummary> {
    const folder = this.#folder
    const path = folder.resolve(fields.file_path)
    changeFile(folder.absolute(path), () => {
      if (folder.has(path)) throw taken()
      return content
    })
    await updateIndex(() => this.#indexer.reindexItemByPath(folder, path))
    const item = summarize(folder.brandId, path, fields)
    log.info('[KnowledgeService] Created:', item)
    return item
  }

  async renameItem(id: KnowledgePath, newTitle: string, newFileName: string): Promise<KnowledgeItem> {
    const from = this.#existing(this.#unlockedFile(id, '重命名'))
    const extension = posix.extname(from)
    const name = newFileName.endsWith(extension) ? newFileName : newFileName + extension
    const to = this.#folder.resolve(childPath(parentPath(from), name))
    if (!this.#folder.isSame(from, to) && this.#occupantsOf(to).length) throw taken()
    await this.#moveFiles([{ from, to }])
    const item = summarize(this.#folder.brandId, to, { item_type: itemTypeOf(to), title: newTitle })
    return { ...complete(item), content_hash: '', file_mtime: Date.now(), file_size: 0, confidence: 1 }
  }

  async moveItem(
    id: KnowledgePath,
    targetDirPath: KnowledgePath,
    resolution?: ConflictResolution,
  ): Promise<MoveResult> {
    const from = this.#existing(this.#unlockedFile(id, '移动'))
    const to = this.#inside(targetDirPath, from)
    if (resolution === 'cancel') return {}
    const [clash] = this.#occupantsOf(to)
    if (!resolution && to !== from && clash) return { conflict: true, targetPath: clash }
    await this.#moveFiles([{ from, to }], resolution)
    return {}
  }

  async delete(id: KnowledgePath) {
    const path = this.#unlockedFile(id, '删除')
    const companion = this.#folder.findCompanion(path)
    await this.#deleteFile(path)
    if (companion) await this.#deleteFile(companion)
  }

  createDirectory(dirPath: KnowledgePath) {
    const path = this.#folder.resolveFolder(dirPath)
    assertWritableFileName(posix.basename(path))
    mkdirSync(this.#folder.absolute(path), { recursive: true })
  }

  /** When only some files can be removed, the deletion fails and the others keep their rows. */
  async deleteDirectory(dirPath: KnowledgePath) {
    const folder = this.#folder
    const path = this.#unlocked(dirPath, '删除')
    try {
      exclusively(() =>
        retryWhileInUse(() => rmSync(folder.absolute(path), { recursive: true, force: true })),
      )
      this.#report([{ from: path, to: null }])
    } catch (error) {
      throw undeletable(path, error)
    } finally {
      await updateIndex(async () => {
        for (const { file_path } of this.#repo.listBelow(folder.brandId, path)) {
          await nextTurn()
          if (!folder.has(file_path)) await this.#indexer.delete(folder.brandId, file_path)
        }
      })
    }
  }

  async renameDirectory(oldDirPath: KnowledgePath, newDirPath: KnowledgePath) {
    const from = this.#existing(this.#unlocked(oldDirPath, '重命名'))
    const move = { from, to: this.#folder.resolve(newDirPath) }
    if (move.from === move.to) return
    refuseIntoItself(move)
    await this.#moveFolder(move, 'remove')
  }

  /** Merges into a folder of the same name at the destination. Clashes are reported before anything moves. */
  async moveDirectory(
    dirPath: KnowledgePath,
    targetDirPath: KnowledgePath,
    resolution?: ConflictResolution,
  ): Promise<MoveResult> {
    const folder = this.#folder
    const from = this.#existing(this.#unlocked(dirPath, '移动'))
    const to = this.#inside(targetDirPath, from)
    if (to === from || resolution === 'cancel') return {}
    refuseIntoItself({ from, to })
    if (!folder.has(to)) {
      await this.#moveFolder({ from, to }, 'markDeleted')
      return {}
    }

    // When "a/a" is merged into "a", a destination can be another source. Short paths go first to clear the way.
    const files = new Set((await folder.listFiles(from, () => true)).sort((a, b) => a.length - b.length))
    const companions = new Set([...files].map(file => folder.findCompanion(file)))
    const moves = [...files]
      .filter(file => !companions.has(file))
      .map(file => ({ from: file, to: folder.resolve(movedPath(file, from, to)) }))
    const clash = moves.flatMap(move => this.#occupantsOf(move.to)).find(path => !files.has(path))
    if (clash && !resolution) return { conflict: true, targetPath: clash }
    await this.#moveFiles(moves, resolution, { from, to })
    return {}
  }

  async #deleteFile(path: KnowledgePath) {
    try {
      exclusively(() => retryWhileInUse(() => unlinkSync(this.#folder.absolute(path))))
    } catch (error) {
      if (!isMissing(error)) throw undeletable(path, error)
    }
    this.#report([{ from: path, to: null }])
    await updateIndex(() => this.#indexer.delete(this.#folder.brandId, path))
  }

  /** Returns the files that keep a path from being free: the file itself and its companion. */
  #occupantsOf(path: KnowledgePath) {
    const companion = this.#folder.findCompanion(path)
    return [...(this.#folder.has(path) ? [path] : []), ...(companion ? [companion] : [])]
  }

  /** A merged folder is removed once it is empty. */
  async #moveFiles(moves: Move[], resolution?: ConflictResolution, merged?: Move) {
    const folder = this.#folder
    const done: Move[] = []
    const outdated: KnowledgePath[] = []
    try {
      for (const { from, to: wanted } of moves) {
        const to = resolution === 'keepBoth' && wanted !== from ? this.#freeCopyPath(wanted) : wanted
        if (from === to || !folder.has(from)) continue
        const parts = [{ from, to }]
        const companion = folder.findCompanion(from)
        if (companion)
          parts.push({ from: companion, to: childPath(parentPath(to), companionName(posix.basename(to))) })
        const replaced = resolution === 'overwrite' ? this.#occupantsOf(to) : []
        this.#rename(parts, replaced)
        done.push(...parts)
        outdated.push(...replaced)
      }
      if (merged && folder.has(merged.from) && holdsNoFile(folder.absolute(merged.from))) {
        retryWhileInUse(() => rmSync(folder.absolute(merged.from), { recursive: true }))
        this.#report([merged])
      }
    } finally {
      await updateIndex(async () => {
        await this.#follow(done, 'markDeleted')
        for (const path of outdated) await this.#indexer.syncFile(folder, path)
      })
    }
  }

  async #moveFolder({ from, to }: Move, oldRows: 'markDeleted' | 'remove') {
    this.#rename([{ from, to }])
    const rows = this.#repo.listBelow(this.#folder.brandId, from)
    const moves = rows.map(({ file_path }) => ({ from: file_path, to: movedPath(file_path, from, to) }))
    await updateIndex(() => this.#follow(moves, oldRows))
  }

  /** Moves the rows, then checks them against their files: a file may have had no row, or an outdated one. */
  async #follow(moves: Move[], oldRows: 'markDeleted' | 'remove') {
    this.#indexer.move(this.#folder.brandId, moves, oldRows)
    for (const { to } of moves) {
      await nextTurn()
      await this.#indexer.syncFile(this.#folder, to)
    }
  }

  /** Renames entries that belong together, and removes the replaced files. After a failure, all are as before. */
  #rename(moves: Move[], replaced: KnowledgePath[] = []) {
    const folder = this.#folder
    const aside = replaced
      .filter(path => statIfThere(folder.absolute(path))?.isFile())
      .map(path => ({ from: path, to: childPath(parentPath(path), `.tmp-${randomUUID()}`) }))
    for (const { to } of moves) {
      assertWritableFileName(posix.basename(to))
      mkdirSync(dirname(folder.absolute(to)), { recursive: true })
    }
    exclusively(() => {
      const done: Move[] = []
      try {
        for (const { from, to } of [...aside, ...moves]) {
          // The agent may have written a file there since the names were compared.
          if (folder.has(to) && !folder.isSame(from, to)) throw taken()
          renameWithRetry(folder.absolute(from), folder.absolute(to))
          done.push({ from, to })
        }
      } catch (error) {
        for (const { from, to } of done.reverse()) renameWithRetry(folder.absolute(to), folder.absolute(from))
        throw error
      }
    })
    for (const { to } of aside)
      rm(folder.absolute(to), { recursive: true, force: true, maxRetries: 10 }).catch(error =>
        log.warn('[KnowledgeService] A replaced file is left behind:', error),
      )
    this.#report([...aside.map(({ from }) => ({ from, to: null })), ...moves])
  }

  #freeCopyPath(path: KnowledgePath) {
    const { name, ext } = posix.parse(path)
    const base = shortenFileName(name)
    const copy = (n: number) => childPath(parentPath(path), `${base}_copy${n > 1 ? `_${n - 1}` : ''}${ext}`)
    return findFreeName(path, copy, name => this.#occupantsOf(name).length > 0)
  }

  /** Returns the path that an entry gets when it is moved into a folder. */
  #inside(targetDirPath: KnowledgePath, entry: KnowledgePath) {
    return this.#folder.resolve(childPath(this.#folder.resolveFolder(targetDirPath), posix.basename(entry)))
  }

  /** Resolves a path and refuses the system's own files and folders. */
  #unlocked(given: KnowledgePath, action: '重命名' | '移动' | '删除') {
    const path = this.#folder.resolve(given)
    if (isSystemFile(path) || isSystemFolder(path))
      throw new AppError('validation', `系统核心文件不允许${action}`)
    return path
  }

  /** Nobody is told of a success when another program has moved or deleted the entry. */
  #existing(path: KnowledgePath) {
    if (this.#folder.has(path)) return path
    throw new AppError('not_found', '文件不存在，可能已被删除或移动', { filename: posix.basename(path) })
  }

  #unlockedFile(id: KnowledgePath, action: '重命名' | '移动' | '删除') {
    const path = this.#unlocked(id, action)
    if (statIfThere(this.#folder.absolute(path))?.isDirectory())
      throw new AppError('validation', 'Not a file')
    return path
  }
}

const holdsNoFile = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true }).every(entry => entry.isDirectory())

const taken = () => new AppError('conflict', '目标文件已存在')

function refuseIntoItself({ from, to }: Move) {
  if (isBelow(to, from)) throw new AppError('validation', '不能把文件夹移动到它自己的子文件夹中')
}

function undeletable(path: string, error: unknown) {
  log.warn(`[KnowledgeService] Failed to delete physical file: ${path}`, error)
  return new AppError('io_error', '文件删除失败', { type: 'undeletable', error: errorMessage(error) })
}
