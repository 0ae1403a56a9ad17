import type { Database } from 'better-sqlite3'
import { prepared } from './prepared'

/** The application's key-value settings; each component owns its keys. */
export class AppSettingsRepo {
  /** Takes a getter, because code that needs a setting may be created before the database is open. */
  constructor(private readonly db: () => Database) {}

  get(key: string): string | undefined {
    return prepared<[string], string>(this.db(), 'SELECT value FROM app_settings WHERE key = ?')
      .pluck()
      .get(key)
  }

  keysStartingWith(prefix: string) {
    return prepared<[string], string>(this.db(), 'SELECT key FROM app_settings WHERE instr(key, ?) = 1')
      .pluck()
      .all(prefix)
  }

  set(key: string, value: string) {
    prepared<[string, string]>(
      this.db(),
      'INSERT OR REPLACE INTO app_settings (key, value) VALUES (?, ?)',
    ).run(key, value)
  }

  delete(key: string) {
    prepared<[string]>(this.db(), 'DELETE FROM app_settings WHERE key = ?').run(key)
  }
}
