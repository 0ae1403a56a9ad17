import type { AiPlatform } from '../../common/schemas/platforms'
import { BaseRepository } from './base-repository'

/** A platform as the service's manifest lists it. */
export interface ManifestPlatform {
  code: string
  name?: string | null
  site_url?: string | null
  icon_url?: string | null
  execution_mode: AiPlatform['execution_mode']
  is_active?: boolean | number | null
}

/** Stores the AI platforms. Unlike the other tables, this one stores times in SQLite's own format. */
export class PlatformRepo extends BaseRepository<AiPlatform> {
  protected readonly tableName = 'ai_platforms'

  findByCode(code: string): AiPlatform | null {
    return this.first('SELECT * FROM ai_platforms WHERE code = ?', code) ?? null
  }

  /**
   * For a known platform only the mode and the active flag are updated. Platforms missing from the manifest are kept.
   */
  upsertManifestPlatforms(platforms: readonly ManifestPlatform[]) {
    const upsert = this.prepare(
      `INSERT INTO ai_platforms (id, code, name, site_url, icon_url, execution_mode, is_active, created_at, updated_at)
      VALUES (
        @id, @code, @name, @site_url, @icon_url, @execution_mode, @is_active, CURRENT_TIMESTAMP, CURRENT_TIMESTAMP
      )
      ON CONFLICT (code) DO UPDATE SET
        execution_mode = excluded.execution_mode, is_active = excluded.is_active, updated_at = excluded.updated_at`,
    )
    this.db.transaction(() => {
      for (const { code, name, site_url, icon_url, execution_mode, is_active } of platforms)
        upsert.run({
          id: this.generateId(),
          code,
          name: name ?? code,
          site_url: site_url ?? null,
          icon_url: icon_url ?? null,
          execution_mode: execution_mode ?? null,
          is_active: is_active === true || is_active === 1 ? 1 : 0,
        })
    })()
  }

  /** Includes inactive platforms, so that the window can show which ones the service has disabled. */
  listTrackable() {
    return this.all(
      `SELECT id, code, name, site_url, icon_url, coalesce(execution_mode, 'browser') AS execution_mode, is_active,
        created_at, updated_at
      FROM ai_platforms ORDER BY code`,
    ).map(platform => ({ ...platform, isAvailable: platform.is_active === 1 }))
  }
}
