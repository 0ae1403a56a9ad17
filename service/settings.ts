import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parse } from 'dotenv'
import { z } from 'zod'
import { ServiceError } from './http/call'
import template from './settings-template.env?raw'

/** Access to a model over an OpenAI-compatible interface. */
export interface ModelAccess {
  url: string
  model: string
  key: string
  /** Sent with every request, such as a switch for web search. */
  options: Record<string, unknown>
}

const optionsSchema = z.record(z.string(), z.unknown())

/** The user's own settings of the service. The file is read anew each time, so that a change counts at once. */
export class Settings {
  readonly path: string

  /** `fixed` values hold over the file's. */
  constructor(
    dataFolder: string,
    private readonly fixed: Record<string, string> = {},
  ) {
    this.path = join(dataFolder, 'settings.env')
    mkdirSync(dataFolder, { recursive: true, mode: 0o700 })
    if (!existsSync(this.path)) writeFileSync(this.path, template, { mode: 0o600 })
    chmodSync(this.path, 0o600)
  }

  /** The access set under a name such as "deepseek" or "analysis"; none while address, model or key is missing. */
  model(name: string): ModelAccess | undefined {
    const values = this.read()
    const value = (field: string) => values[`${name.toUpperCase()}_${field}`]?.trim()
    const [url, model, key, options] = ['URL', 'MODEL', 'KEY', 'OPTIONS'].map(value)
    if (!url || !model || !key) return
    return { url: url.replace(/\/+$/, ''), model, key, options: readOptions(name, options) }
  }

  get practice() {
    const value = this.read().PRACTICE?.trim()
    return value === 'on' || value === 'off' ? value : 'auto'
  }

  /** An obstacle that the practice site always shows: "captcha", "rate_limit" or "banned". */
  get practiceState() {
    return this.read().PRACTICE_STATE?.trim()
  }

  get updateFolder() {
    return this.read().UPDATE_FOLDER?.trim() || undefined
  }

  private read(): Record<string, string | undefined> {
    return { ...(existsSync(this.path) && parse(readFileSync(this.path))), ...this.fixed }
  }
}

function readOptions(name: string, text: string | undefined) {
  if (!text) return {}
  try {
    return optionsSchema.parse(JSON.parse(text))
  } catch (cause) {
    const setting = `${name.toUpperCase()}_OPTIONS`
    throw new ServiceError(400, 'invalid_settings', `本地服务设置里的 ${setting} 不是有效的 JSON`, { cause })
  }
}
