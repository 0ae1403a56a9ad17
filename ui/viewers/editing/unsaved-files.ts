import { createStore } from 'zustand'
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

/** Pasted pictures that are still being reduced and are in no document yet. */
export const unfinishedPastes = createStore<ReadonlySet<Promise<void>>>(() => new Set())

export function noteUnfinishedPaste(paste: Promise<void>) {
  unfinishedPastes.setState(pastes => new Set(pastes).add(paste), true)
  const remove = () =>
    unfinishedPastes.setState(pastes => new Set([...pastes].filter(other => other !== paste)), true)
  // By then the document counts as unsaved.
  void paste.finally(() => setTimeout(remove))
}
