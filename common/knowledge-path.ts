declare const form: unique symbol

/**
 * The path of a document or folder relative to its brand's folder: "knowledge" or "knowledge/…". It is also the id
 * that the window and the main process exchange. A path without "knowledge/" is an ordinary string, because its text
 * does not tell which form it has: a user's folder can itself be called "knowledge".
 */
export type KnowledgePath = string & { readonly [form]: 'full' }

/** The knowledge folder itself. */
export const KNOWLEDGE_ROOT = 'knowledge' as KnowledgePath
const PREFIX = `${KNOWLEDGE_ROOT}/`

export const isKnowledgePath = (path: string): path is KnowledgePath =>
  path === KNOWLEDGE_ROOT || path.startsWith(PREFIX)

/** Reads a path whose writer may have left out "knowledge/", such as a model or an old link. */
export function readKnowledgePath(written: string): KnowledgePath {
  // On Windows a writer may use backslashes. The ones further on are replaced when the file is looked up.
  const path = written.replace(/^[\\/]+|\/+$/g, '').replace(/^knowledge\\/, PREFIX)
  if (isKnowledgePath(path)) return path
  return path ? childPath(KNOWLEDGE_ROOT, path) : KNOWLEDGE_ROOT
}

export const childPath = (folder: KnowledgePath, name: string) => `${folder}/${name}` as KnowledgePath

export const parentPath = (path: KnowledgePath) => path.slice(0, path.lastIndexOf('/')) as KnowledgePath

export const isBelow = (path: KnowledgePath, folder: KnowledgePath) => path.startsWith(`${folder}/`)

/** Returns the new path of an entry whose folder was renamed or moved, or of the folder itself. */
export const movedPath = (path: KnowledgePath, from: KnowledgePath, to: KnowledgePath) =>
  (to + path.slice(from.length)) as KnowledgePath

/** A deleted entry has no new path. */
export interface EntryMove {
  from: KnowledgePath
  to: KnowledgePath | null
}

/** Returns where an entry is after the moves, or null once it or its folder was deleted. */
export const followMoves = (path: KnowledgePath, moves: EntryMove[]) =>
  moves.reduce<KnowledgePath | null>(
    (place, { from, to }) =>
      place && (place === from || isBelow(place, from)) ? to && movedPath(place, from, to) : place,
    path,
  )

/** Returns the path below the knowledge folder. Stored drafts and publishing records name their document by it. */
export const pathInKnowledge = (path: KnowledgePath) => path.slice(PREFIX.length)
