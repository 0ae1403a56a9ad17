import type { ContentChannel } from '../../common/schemas/content-channels'
import { BaseRepository } from './base-repository'

interface NewChannel {
  domain: string
  name: string
  url?: string | null
  alias?: string | null
}

/** Stores the web sites that answers cite and articles are published on, one per domain and shared by all brands. */
export class GeoContentChannelsRepo extends BaseRepository<ContentChannel> {
  protected readonly tableName = 'geo_content_channels'

  create(fields: NewChannel): ContentChannel {
    const row = this.#newRow(fields)
    this.insert(row)
    return this.get(row.id)
  }

  getByIDs(ids: readonly string[]): ContentChannel[] {
    if (!ids.length) return []
    return this.all(
      'SELECT * FROM geo_content_channels WHERE id IN (SELECT value FROM json_each(?))',
      JSON.stringify(ids),
    )
  }

  getByDomain(domain: string): ContentChannel | null {
    return this.first('SELECT * FROM geo_content_channels WHERE domain = ?', domain) ?? null
  }

  /** Returns the domain's channel, creating it with the given name if necessary. */
  resolveByDomain(domain: string, name: string): ContentChannel {
    this.prepare(`${insertChannel} ON CONFLICT (domain) DO NOTHING`).run(
      this.#newRow({ domain, name, url: `https://${domain}` }),
    )
    return this.getByDomain(domain)!
  }

  /**
   * Inserts or updates channels by domain and returns their ids. Fields that an item omits keep their values, and so does
   * a name that the item replaces with the mere domain.
   */
  batchUpsert(items: readonly NewChannel[]): Map<string, string> {
    const upsert = this.prepare<{ id: string }>(
      `${insertChannel} ON CONFLICT (domain) DO UPDATE SET
        name = iif(excluded.name = domain, name, excluded.name),
        url = coalesce(excluded.url, url),
        alias = coalesce(excluded.alias, alias),
        updated_at = excluded.updated_at
      RETURNING id`,
    )
    return new Map(items.map(item => [item.domain, upsert.get(this.#newRow(item))!.id]))
  }

  #newRow({ domain, name, url = null, alias = null }: NewChannel) {
    const now = this.now()
    return { id: this.generateId(), domain, name, url, alias, created_at: now, updated_at: now }
  }
}

const insertChannel = `INSERT INTO geo_content_channels (id, domain, name, url, alias, created_at, updated_at)
  VALUES (@id, @domain, @name, @url, @alias, @created_at, @updated_at)`
