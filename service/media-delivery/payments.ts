import { randomBytes, randomUUID } from 'node:crypto'
import type { Database } from 'better-sqlite3'
import { PRICE_CHANGED, type PriceChangedDetail } from '../../common/media-delivery'
import { calculateTotalAmount } from '../../common/money'
import { ServiceError } from '../http/call'
import type { Catalogue } from './catalogue'
import type { NewOrder, Orders } from './orders'

const PAYABLE_MS = 15 * 60_000

export interface Payment {
  id: string
  accountId: string
  /** The secret by which the cashier finds the payment, since it has no sign-in. */
  ticket: string
  status: 'pending' | 'success' | 'closed'
  order: Required<NewOrder>
  expiresAt: number
  secondsLeft: number
  paidAt: number | null
}

interface Purchase {
  articleTitle: string
  articleHtml: string
  codes: string[]
  expectedAmount: string
}

interface Row {
  id: string
  account_id: string
  ticket: string
  order_json: string
  expires_at: number
  paid_at: number | null
  closed_at: number | null
}

interface Dependencies {
  db: Database
  now(): number
  catalogue: Catalogue
  orders: Orders
}

/** Payments for orders. A payment ends exactly once: it is paid, or it is closed by a request or by the clock. */
export class Payments {
  constructor(private readonly dependencies: Dependencies) {
    dependencies.db.exec(`
      CREATE TABLE IF NOT EXISTS media_payments (
        id TEXT PRIMARY KEY,
        account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
        ticket TEXT NOT NULL UNIQUE,
        order_json TEXT NOT NULL,
        expires_at INTEGER NOT NULL,
        paid_at INTEGER,
        closed_at INTEGER
      )
    `)
    // An ended payment needs its article no longer. The application may still ask for its status.
    dependencies.db
      .prepare(`
        UPDATE media_payments SET order_json = json_set(order_json, '$.articleHtml', '')
        WHERE (paid_at IS NOT NULL OR closed_at IS NOT NULL OR expires_at <= ?) AND order_json ->> 'articleHtml' != ''
      `)
      .run(dependencies.now())
  }

  create(accountId: string, { articleTitle, articleHtml, codes, expectedAmount }: Purchase): Payment {
    const { db, now, catalogue, orders } = this.dependencies
    const media = [...new Set(codes)].map(code => {
      const { item, publication, rejection } = catalogue.get(code)
      return { code, name: item.name, price: item.price, publication, rejection }
    })
    const amount = calculateTotalAmount(media)
    if (amount !== expectedAmount) {
      // Only the total of the caller's prices is known, so all current prices are sent.
      const detail: PriceChangedDetail = {
        changed_platforms: media.map(({ code, price }) => ({ platform_code: code, current_price: price })),
        current_total_amount: amount,
      }
      throw new ServiceError(409, PRICE_CHANGED, '媒体价格已发生变更，请确认最新金额', { detail })
    }
    const id = randomUUID()
    const order = { ...orders.newIdentity(), articleTitle, articleHtml, amount, media }
    db.prepare(
      'INSERT INTO media_payments (id, account_id, ticket, order_json, expires_at) VALUES (?, ?, ?, ?, ?)',
    ).run(id, accountId, randomBytes(24).toString('base64url'), JSON.stringify(order), now() + PAYABLE_MS)
    return this.get(accountId, id)
  }

  get(accountId: string, id: string) {
    return this.#select('account_id = ? AND id = ?', accountId, id)
  }

  getByTicket(ticket: string) {
    return this.#select('ticket = ?', ticket)
  }

  /** Closes the payment unless it has been paid. */
  close(accountId: string, id: string) {
    const { db, now } = this.dependencies
    if (this.get(accountId, id).paidAt === null)
      db.prepare('UPDATE media_payments SET closed_at = ? WHERE id = ?').run(now(), id)
    return this.get(accountId, id)
  }

  /** Pays an open payment and starts the delivery of its order. */
  pay(ticket: string) {
    const { db, now, orders } = this.dependencies
    const { id, accountId, status, order } = this.getByTicket(ticket)
    if (status === 'pending')
      db.transaction(() => {
        db.prepare('UPDATE media_payments SET paid_at = ? WHERE id = ?').run(now(), id)
        orders.create(accountId, order)
      })()
    return this.getByTicket(ticket)
  }

  #select(condition: string, ...values: string[]): Payment {
    const { db, now } = this.dependencies
    const row = db.prepare<string[], Row>(`SELECT * FROM media_payments WHERE ${condition}`).get(...values)
    if (!row) throw new ServiceError(404, 'not_found', '没有找到这笔支付')
    const msLeft = row.closed_at === null ? Math.max(0, row.expires_at - now()) : 0
    const unpaidStatus = msLeft ? 'pending' : 'closed'
    return {
      id: row.id,
      accountId: row.account_id,
      ticket: row.ticket,
      status: row.paid_at === null ? unpaidStatus : 'success',
      order: JSON.parse(row.order_json),
      expiresAt: row.expires_at,
      secondsLeft: Math.ceil(msLeft / 1000),
      paidAt: row.paid_at,
    }
  }
}
