import { createStore } from 'zustand'
import { AppError } from '../../../common/app-error'
import type { FileSession } from './file-session'

/** The sessions whose text is neither in its file nor in a draft, by file. Some of them may be closed. */
export const unsavedFiles = createStore<ReadonlyMap<string, FileSession>>(() => new Map())

/** Without a session, the file counts as saved. */
export function noteUnsavedFile(file: string, session: FileSession | undefined) {
  const known = unsavedFiles.getState()
  if (known.get(file) === session) return
  const files = new Map(known)
  if (session) files.set(file, session)
  else files.delete(file)
  unsavedFiles.setState(files, true)
}

/** Returns the sessions whose text is still unsaved. A reopened file has handed its text to another session. */
export async function saveAllFiles() {
  for (const session of [...unsavedFiles.getState().values()]) await session.savePending()
  return [...unsavedFiles.getState().values()]
}

/**
 * Finishes all saves before files are moved, since a late save would look for its file at the old place. Throws when a
 * text is only in memory, where it could not follow its file.
 */
export async function settleFiles() {
  const failed = await saveAllFiles()
  const lost = failed.find(session => !session.store.getState().unsaved?.hasDraft)
  if (lost) throw new AppError('io_error', `「${lost.fileName}」的修改还没有保存`, { type: 'unsaved_text' })
}

const createWorkList = () => createStore<ReadonlySet<Promise<unknown>>>(() => new Set())

/** Pasted pictures that are still being reduced and are in no document yet. */
export const unfinishedPastes = createWorkList()
/** Batches of files that are still being imported. They go on without their dialog. */
export const unfinishedImports = createWorkList()

/** Keeps the work in the list until it ends. It must not reject. */
export function noteUnfinished(list: typeof unfinishedPastes, work: Promise<unknown>) {
  list.setState(all => new Set(all).add(work), true)
  const remove = () => list.setState(all => new Set([...all].filter(other => other !== work)), true)
  // By then a document with a new picture counts as unsaved.
  void work.finally(() => setTimeout(remove))
}
