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
