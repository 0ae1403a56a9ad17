import type { ContentChannel } from '../../common/schemas/content-channels'
import { BaseRepository } from './base-repository'

interface NewChannel {
  domain: string
  name: string
  url?: string | null
  alias?: string | null
}

/** The web sites that answers cite and articles are published on, one for each domain; all brands share them. */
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

  /** The channel of a domain, made with this name when there is none. */
  resolveByDomain(domain: string, name: string): ContentChannel {
    this.prepare(`${insertChannel} ON CONFLICT (domain) DO NOTHING`).run(
      this.#newRow({ domain, name, url: `https://${domain}` }),
    )
    return this.getByDomain(domain)!
  }

  /** Records channels under their domains and tells the id of each; what an item leaves out stays as it was. */
  batchUpsert(items: readonly NewChannel[]): Map<string, string> {
    const upsert = this.prepare(
      `${insertChannel} ON CONFLICT (domain) DO UPDATE SET
        name = excluded.name,
        url = coalesce(excluded.url, url),
        alias = coalesce(excluded.alias, alias),
        updated_at = excluded.updated_at
      RETURNING id`,
    )
    return new Map(items.map(item => [item.domain, upsert.get(this.#newRow(item))!.id as string]))
  }

  #newRow({ domain, name, url = null, alias = null }: NewChannel) {
    const now = this.now()
    return { id: this.generateId(), domain, name, url, alias, created_at: now, updated_at: now }
  }
}

const insertChannel = `INSERT INTO geo_content_channels (id, domain, name, url, alias, created_at, updated_at)
  VALUES (@id, @domain, @name, @url, @alias, @created_at, @updated_at)`
