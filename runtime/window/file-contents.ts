import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'

export interface NamedFile {
  /** The placeholder that stands for the content in a reply. */
  name: string
  path: string
  type: string
}

const files = new Map<string, NamedFile>()

export function contentOf(path: string, type: string): string {
  const name = `file-content-${randomUUID()}`
  files.set(name, { name, path, type })
  return name
}

export function takeFilesNamedIn(text: string): NamedFile[] {
  return [...files.values()].filter(({ name }) => text.includes(name) && files.delete(name))
}

export const readDataUrl = async ({ path, type }: NamedFile) =>
  `data:${type};base64,${await readFile(path, 'base64')}`
