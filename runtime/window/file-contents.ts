import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'

export interface NamedFile {
  /** The placeholder that stands for the content in a reply. */
  name: string
  path: string
  type: string
  /** Whether the page receives the content itself or only its URL. */
  isAddress: boolean
}

const files = new Map<string, NamedFile>()

export const contentOf = (path: string, type: string) => nameFile({ path, type, isAddress: false })
export const addressOf = (path: string, type: string) => nameFile({ path, type, isAddress: true })

function nameFile(file: Omit<NamedFile, 'name'>): string {
  const name = `file-content-${randomUUID()}`
  files.set(name, { name, ...file })
  return name
}

export function takeFilesNamedIn(text: string): NamedFile[] {
  return [...files.values()].filter(({ name }) => text.includes(name) && files.delete(name))
}

export const readDataUrl = async ({ path, type }: NamedFile) =>
  `data:${type};base64,${await readFile(path, 'base64')}`
