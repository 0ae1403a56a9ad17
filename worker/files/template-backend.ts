import type { ReadRawResult } from 'deepagents'
import { RestrictedBackend } from './restricted-backend'

type Variables = Record<string, string>

/** Fills in every "{{NAME}}" that has a variable and leaves the others as they are. */
const replacePlaceholders = (content: string, variables: Variables) =>
  content.replace(/\{\{(\w+)\}\}/g, (placeholder, name) =>
    Object.hasOwn(variables, name) ? variables[name] : placeholder,
  )

/** The skill files. They are read-only, because the agents of all brands share them. */
export class TemplateBackend extends RestrictedBackend {
  readonly #variables: () => Variables

  constructor(rootDir: string, variables: () => Variables) {
    super(rootDir, { readOnly: true })
    this.#variables = variables
  }

  override async read(path: string, offset?: number, limit?: number) {
    return this.#fillIn(path, await super.read(path, offset, limit))
  }

  override async readRaw(path: string): Promise<ReadRawResult> {
    const result = await super.readRaw(path)
    return result.data ? { data: this.#fillIn(path, result.data) } : result
  }

  #fillIn<File extends { content?: unknown }>(path: string, file: File): File {
    if (!path.endsWith('SKILL.md') || typeof file.content !== 'string') return file
    return { ...file, content: replacePlaceholders(file.content, this.#variables()) }
  }
}
