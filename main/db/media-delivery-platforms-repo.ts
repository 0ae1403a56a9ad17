import type { Database } from 'better-sqlite3'
import { prepared } from './prepared'

interface MediumSnapshot {
  code: string
  name: string
  resource_kind: string
  industry?: string | null
  platform?: string | null
  price?: string | null
  avg_publish_time_seconds?: number | null
  publication_time_label?: string | null
  /** JSON text. */
  raw_detail?: string | null
}

/** Every medium that was ever bought, as it was at its latest purchase. */
export class MediaDeliveryPlatformsRepo {
  constructor(private readonly db: Database) {}

  upsertBatch(media: readonly MediumSnapshot[]) {
    const upsert = prepared(
      this.db,
      `INSERT INTO media_delivery_platforms (code, name, resource_kind, industry, platform, price,
        avg_publish_time_seconds, publication_time_label, raw_detail, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, @now, @now)
      ON CONFLICT (code) DO UPDATE SET name = excluded.name, resource_kind = excluded.resource_kind,
        industry = excluded.industry, platform = excluded.platform, price = excluded.price,
        avg_publish_time_seconds = excluded.avg_publish_time_seconds,
        publication_time_label = excluded.publication_time_label, raw_detail = excluded.raw_detail,
        updated_at = excluded.updated_at`,
    )
    const now = new Date().toISOString()
    this.db.transaction(() => {
      for (const medium of media)
        upsert.run(
          medium.code,
          medium.name,
          medium.resource_kind,
          medium.industry ?? null,
          medium.platform ?? null,
          medium.price ?? null,
          medium.avg_publish_time_seconds ?? null,
          medium.publication_time_label ?? null,
          medium.raw_detail ?? null,
          { now },
        )
    })()
  }
}
