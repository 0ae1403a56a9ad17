import { randomInt, randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { timestampToBeijingDate } from '../../common/business-day'
import { publications } from '../practice/library'
import type { Settings } from '../settings'

const DEFAULT_STEP_SECONDS = 20

export interface OrderedMedium {
  code: string
  name: string
  /** Yuan with two decimals. */
  price: string
  /** The practice publication that carries the article. By default the order's media take turns. */
  publication?: string
  /** When set, the medium refuses the article for this reason. */
  rejection?: string
}

export interface NewOrder {
  id?: string
  orderNo?: string
  articleTitle: string
  /** Served as it is, so it must have been sanitised. */
  articleHtml: string
  amount: string
  media: readonly OrderedMedium[]
}

export interface Order {
  id: string
  order_no: string
  article_title: string
  amount: string
  paid_at: string
  progress: 'delivering' | 'completed'
  items: OrderItem[]
}

export interface OrderItem {
  item_no: string
  platform_code: string
  platform_name: string
  price: string
  delivery_result: 'pending' | 'processing' | 'success' | 'failed'
  publish_url: string | null
  failure_message: string | null
}

type OrderRow = Pick<Order, 'id' | 'order_no' | 'article_title' | 'amount'> & { paid_at: number }

type ItemRow = Pick<OrderItem, 'item_no' | 'platform_code' | 'platform_name' | 'price'> & {
  publication: string
  rejection: string | null
  accepted_at: number
  finished_at: number
}

interface Dependencies {
  db: Database
  settings: Settings
  now(): number
  /** Returns the base address of a practice publication. */
  publicationUrl(publication: string): string
}

const SELECT_ORDERS =
  'SELECT id, order_no, article_title, amount, paid_at FROM media_orders WHERE account_id = ?'

/**
 * Paid orders. Each item gets its schedule at payment and its state follows from the clock, so delivery needs no
 * timer and continues while the service is stopped.
 */
export class Orders {
  constructor(private readonly dependencies: Dependencies) {
    dependencies.db.exec(`
      CREATE TABLE IF NOT EXISTS media_orders (
        id TEXT PRIMARY KEY,
        account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
        order_no TEXT NOT NULL,
        article_title TEXT NOT NULL,
        article_html TEXT NOT NULL,
        amount TEXT NOT NULL,
        paid_at INTEGER NOT NULL
      );
      CREATE TABLE IF NOT EXISTS media_order_items (
        item_no TEXT PRIMARY KEY,
        order_id TEXT NOT NULL REFERENCES media_orders (id) ON DELETE CASCADE,
        platform_code TEXT NOT NULL,
        platform_name TEXT NOT NULL,
        price TEXT NOT NULL,
        publication TEXT NOT NULL,
        rejection TEXT,
        accepted_at INTEGER NOT NULL,
        finished_at INTEGER NOT NULL
      );
      CREATE INDEX IF NOT EXISTS media_order_items_of_order ON media_order_items (order_id)
    `)
  }

  /** Returns an id and a number for an order that is not paid yet. */
  newIdentity() {
    const day = timestampToBeijingDate(this.dependencies.now() / 1000).replaceAll('-', '')
    return { id: randomUUID(), orderNo: `${day}${randomInt(1e7, 1e8)}` }
  }

  /** Stores a paid order and starts its delivery. Repeating the call with the same id changes nothing. */
  create(accountId: string, order: NewOrder): Order {
    const { db, now } = this.dependencies
    const { id, orderNo, articleTitle, articleHtml, amount, media } = { ...this.newIdentity(), ...order }
    const paidAt = now()
    const stepMs = this.#stepMs()
    const hosts = Object.keys(publications)
    db.transaction(() => {
      const { changes } = db
        .prepare('INSERT INTO media_orders VALUES (?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO NOTHING')
        .run(id, accountId, orderNo, articleTitle, articleHtml, amount, paidAt)
      if (!changes) return
      for (const [i, { code, name, price, publication, rejection = null }] of media.entries())
        db.prepare('INSERT INTO media_order_items VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)').run(
          `${orderNo}${String(i + 1).padStart(2, '0')}`,
          id,
          code,
          name,
          price,
          publication ?? hosts[i % hosts.length],
          rejection,
          paidAt + stepMs,
          paidAt + (3 + i) * stepMs,
        )
    })()
    return this.find(accountId, id)!
  }

  find(accountId: string, id: string): Order | undefined {
    const row = this.dependencies.db
      .prepare<[string, string], OrderRow>(`${SELECT_ORDERS} AND id = ?`)
      .get(accountId, id)
    return row && this.#toOrder(row)
  }

  list(accountId: string): Order[] {
    return this.dependencies.db
      .prepare<[string], OrderRow>(`${SELECT_ORDERS} ORDER BY paid_at DESC`)
      .all(accountId)
      .map(row => this.#toOrder(row))
  }

  /** Returns an article that has appeared in the publication. */
  findPlacement(publication: string, itemNo: string) {
    const { db, now } = this.dependencies
    return db
      .prepare<
        [string, string, number],
        { title: string; html: string; mediumName: string; publishedAt: number }
      >(`
        SELECT article_title AS title, article_html AS html, platform_name AS mediumName, finished_at AS publishedAt
        FROM media_order_items JOIN media_orders ON media_orders.id = order_id
        WHERE publication = ? AND item_no = ? AND rejection IS NULL AND finished_at <= ?
      `)
      .get(publication, itemNo, now())
  }

  #toOrder(row: OrderRow): Order {
    const { db, now, publicationUrl } = this.dependencies
    const time = now()
    const rows = db
      .prepare<[string], ItemRow>('SELECT * FROM media_order_items WHERE order_id = ? ORDER BY rowid')
      .all(row.id)
    const items = rows.map((item): OrderItem => {
      const { item_no, platform_code, platform_name, price } = item
      const result = deliveryResult(item, time)
      return {
        item_no,
        platform_code,
        platform_name,
        price,
        delivery_result: result,
        publish_url:
          result === 'success' ? `${publicationUrl(item.publication)}/placements/${item_no}` : null,
        failure_message: result === 'failed' ? item.rejection : null,
      }
    })
    const progress = rows.every(item => item.finished_at <= time) ? 'completed' : 'delivering'
    return { ...row, paid_at: new Date(row.paid_at).toISOString(), progress, items }
  }

  #stepMs() {
    const seconds = Number(this.dependencies.settings.read().DELIVERY_STEP_SECONDS)
    return Math.round((seconds >= 0 ? seconds : DEFAULT_STEP_SECONDS) * 1000)
  }
}

function deliveryResult({ accepted_at, finished_at, rejection }: ItemRow, time: number) {
  if (time >= finished_at) return rejection === null ? 'success' : 'failed'
  return time >= accepted_at ? 'processing' : 'pending'
}
