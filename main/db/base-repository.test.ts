import type { Database } from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { BaseRepository } from './base-repository'
import { BrandRepo } from './brand-repo'
import { insertBrand, openTestDatabase } from './testing'

let db: Database
beforeEach(() => {
  db = openTestDatabase()
  insertBrand(db, 'b')
  return () => db.close()
})

class Anything extends BaseRepository {
  constructor(protected readonly tableName: string) {
    super(db)
  }
}

test('rejects an invalid table name and an unknown id', () => {
  for (const name of ['brands; DROP TABLE brands', '1brands', 'my brands', ''])
    expect(() => new Anything(name).get('b')).toThrow(`Invalid table name: ${name}`)
  const brands = new Anything('brands')
  const missing = { code: 'not_found', message: 'brands with id "x" not found' }
  expect(() => brands.get('x')).toThrow(expect.objectContaining(missing))
  expect(() => brands.delete('x')).toThrow(expect.objectContaining(missing))
  expect(new Anything('brand_products').listByBrandId('b')).toEqual([])
})

test('converts between rows and records', () => {
  const any = new Anything('anything')
  expect(any.deserializeRow({ is_default: 2, enabled: null, is_favorite: 1, rank: 1 })).toEqual({
    is_default: false,
    enabled: null,
    is_favorite: true,
    rank: 1,
  })
  expect(any.serializeRow({ enabled: true, active: true, title: undefined })).toEqual({
    enabled: 1,
    active: true,
    title: null,
  })
  const parsed = ['[1,2]', 'no json', 5, '5', null, [3]].map(value => any.parseJsonField({ value }, 'value'))
  expect(parsed).toEqual([[1, 2], null, null, 5, null, [3]])
})

test('sorts both stored time formats together', () => {
  const insert = db.prepare(
    `INSERT INTO knowledge_items (id, brand_id, item_type, title, file_path, created_at, updated_at)
    VALUES (@time, 'b', 'text', '', '', @time, @time)`,
  )
  const times = ['2024-05-01T09:00:00.000Z', '2024-05-01 10:00:00', '2024-05-01T11:00:00.000Z']
  for (const index of [1, 0, 2]) insert.run({ time: times[index] })
  const items = new Anything('knowledge_items')
  expect(items.listByBrandId('b').map(item => item.id)).toEqual(times)
  expect(items.list().map(item => item.id)).toEqual(times.toReversed())
})

test('keeps unknown column names out of its statements', () => {
  const hostile = { 'name = (SELECT 1) --': 'x', nonsense: 1 } as object
  const brands = new BrandRepo(db)
  const brand = brands.create({ name: 'New', ...hostile })
  expect(brands.update(brand.id, hostile)).toMatchObject({ name: 'New' })
  expect(brand).not.toHaveProperty('nonsense')
})
