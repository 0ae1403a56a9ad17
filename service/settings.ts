import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'dotenv'
import { changeFile } from '../common/files'
import { keySetting } from './providers/access'
import { PROVIDERS } from './providers/providers'
import templateText from './settings-template.env?raw'

const template = templateText.replace(
  '{{KEYS}}',
  PROVIDERS.map(provider => `# ${keySetting(provider)}=`).join('\n'),
)

/** The settings by name, trimmed. Empty ones are left out. */
export type SettingValues = Record<string, string | undefined>

/** The user's settings of the service. The file is read on every use, so a change applies at once. */
export class Settings {
  readonly path: string
  readonly #overrides: Record<string, string>

  /** `overrides` take precedence over the file. */
  constructor(dataFolder: string, overrides: Record<string, string> = {}) {
    this.path = join(dataFolder, 'settings.env')
    this.#overrides = overrides
    mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
    if (!existsSync(this.path)) writeFileSync(this.path, template, { mode: 0o600 })
    chmodSync(this.path, 0o600)
  }

  read(): SettingValues {
    const entries = Object.entries({ ...parse(this.#text()), ...this.#overrides })
    return Object.fromEntries(entries.map(([name, value]) => [name, value.trim() || undefined]))
  }

  /** Sets one entry and keeps all other lines. The value must not contain quotes or line breaks. */
  write(name: string, value: string) {
    const entry = `${name}='${value}'`
    const existing = new RegExp(`^[ \\t]*(export[ \\t]+)?${name}[ \\t]*[=:].*$`, 'gm')
    const change = (text: string) =>
      existing.test(text) ? text.replace(existing, () => entry) : `${text.trimEnd()}\n${entry}\n`
    changeFile(this.path, content => change(content?.toString() ?? template), 0o600)
  }

  get practice() {
    const value = this.read().PRACTICE
    return value === 'on' || value === 'off' ? value : 'auto'
  }

  /** An obstacle that the practice site always shows: "captcha", "rate_limit" or "banned". */
  get practiceState() {
    return this.read().PRACTICE_STATE
  }

  get updateFolder() {
    return this.read().UPDATE_FOLDER
  }

  #text() {
    return existsSync(this.path) ? readFileSync(this.path, 'utf8') : template
  }
}
