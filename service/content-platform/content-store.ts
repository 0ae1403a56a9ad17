import { createHash, randomInt } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { AccountIds } from '../accounts/account-ids'
import { Accounts } from '../accounts/accounts'
import { WebSessions } from '../accounts/web-sessions'
import { openDatabase } from '../database'
import { ServiceError } from '../http/call'

interface Draft {
  title: string
  /** Markdown. */
  content: string
  tags: string[]
  /** Addresses of uploaded pictures. */
  covers: string[]
}

export interface Post extends Draft {
  id: string
  authorId: string
  postedAt: number
  visibleAt: number
}

type PostRow = Omit<Post, 'tags' | 'covers'> & { tags: string; covers: string }

const PICTURE_TYPES = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['gif', 'image/gif'],
  ['webp', 'image/webp'],
  ['svg', 'image/svg+xml'],
  ['bmp', 'image/bmp'],
])

/** Opens what one content platform stores. It shares neither accounts nor sessions with the rest of the service. */
export function openContentStore(folder: string, now: () => number) {
  const { db, backUp, close } = openDatabase(folder)
  const accounts = new Accounts(db, now, new AccountIds(folder), backUp)
  return {
    accounts,
    sessions: new WebSessions(db, accounts, now, 'content_session'),
    posts: new Posts(db, now),
    pictures: new Pictures(join(folder, 'pictures')),
    close,
  }
}

export type ContentStore = ReturnType<typeof openContentStore>

class Posts {
  readonly #db: Database
  readonly #now: () => number

  constructor(db: Database, now: () => number) {
    this.#db = db
    this.#now = now
    db.exec(`
      CREATE TABLE IF NOT EXISTS posts (
        id TEXT PRIMARY KEY,
        author_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
        title TEXT NOT NULL,
        tags TEXT NOT NULL,
        covers TEXT NOT NULL,
        posted_at INTEGER NOT NULL,
        visible_at INTEGER NOT NULL,
        content TEXT NOT NULL
      )
    `)
  }

  /** Returns the id of the new post. */
  add(authorId: string, { title, content, tags, covers }: Draft, reviewMs: number): string {
    const id = String(randomInt(1e11, 1e12))
    const now = this.#now()
    this.#db
      .prepare('INSERT INTO posts VALUES (?, ?, ?, ?, ?, ?, ?, ?)')
      .run(id, authorId, title, JSON.stringify(tags), JSON.stringify(covers), now, now + reviewMs, content)
    return id
  }

  get(id: string): Post | undefined {
    const row = this.#db
      .prepare<[string], PostRow>(`
        SELECT id, author_id AS authorId, title, content, tags, covers, posted_at AS postedAt, visible_at AS visibleAt
        FROM posts WHERE id = ?
      `)
      .get(id)
    return row && { ...row, tags: JSON.parse(row.tags), covers: JSON.parse(row.covers) }
  }

  /** Returns the newest posts that are public or the reader's own. */
  listFor(readerId = '') {
    return this.#db
      .prepare<[number, string], Pick<Post, 'id' | 'title' | 'postedAt' | 'visibleAt'>>(`
        SELECT id, title, posted_at AS postedAt, visible_at AS visibleAt FROM posts
        WHERE visible_at <= ? OR author_id = ?
        ORDER BY posted_at DESC LIMIT 100
      `)
      .all(this.#now(), readerId)
  }
}

/** Pictures are files named by their content, so the database and its backup stay small. */
class Pictures {
  readonly #folder: string

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Returns the picture's name. */
  async add(type: string | undefined, bytes: Buffer): Promise<string> {
    const [extension] = [...PICTURE_TYPES].find(([, known]) => known === type) ?? []
    if (!extension || !bytes.length) throw new ServiceError(415, 'picture_type', '不支持这种图片格式')
    const name = `${createHash('sha256').update(bytes).digest('hex')}.${extension}`
    await mkdir(this.#folder, { recursive: true })
    await writeFile(join(this.#folder, name), bytes)
    return name
  }

  async get(name: string) {
    const type = PICTURE_TYPES.get(/^[0-9a-f]{64}\.(\w+)$/.exec(name)?.[1] ?? '')
    const bytes = type && (await readFile(join(this.#folder, name)).catch(() => undefined))
    if (!bytes) throw new ServiceError(404, 'not_found', '没有这张图片')
    return { type, bytes }
  }
}
