import type { Database } from 'better-sqlite3'
import { prepared } from './prepared'

export interface Page<Item> {
  items: Item[]
  total: number
}

interface PagedQuery {
  select: string
  from: string
  groupBy?: string
  orderBy: string
  /** What the total counts. */
  count?: string
}

/** Counts first: an empty result costs no second query. Pages count from 1. */
export function readPage<Item>(
  db: Database,
  { select, from, groupBy, orderBy, count = '*' }: PagedQuery,
  parameters: object,
  pageNo: number,
  pageSize: number,
): Page<Item> {
  const total = prepared<[object], number>(db, `SELECT count(${count}) FROM ${from}`).pluck().get(parameters)!
  if (total === 0) return { items: [], total }
  const items = prepared<[object], Item>(
    db,
    `SELECT ${select} FROM ${from} ${groupBy ? `GROUP BY ${groupBy}` : ''}
    ORDER BY ${orderBy} LIMIT @pageSize OFFSET @offset`,
  ).all({ ...parameters, pageSize, offset: (pageNo - 1) * pageSize })
  return { items, total }
}
