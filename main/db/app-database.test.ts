import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import * as fsPromises from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import Database from 'better-sqlite3'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { isPrivate } from '../../common/testing'
import { AppDatabase } from './app-database'
import { insertBrand, MIGRATIONS_DIR, silentLog } from './testing'

vi.mock('node:fs/promises', { spy: true })

let dir: string
let database: AppDatabase
const track = vi.fn()

const file = (suffix = '') => join(dir, `velmora.db${suffix}`)
const brands = () => database.getInstance().prepare('SELECT id FROM brands ORDER BY id').pluck().all()
const digest = (path: string) => createHash('sha256').update(readFileSync(path)).digest('hex')
const events = () => track.mock.calls.map(([, { operation, is_recovered }]) => `${operation} ${is_recovered}`)

function damage(path: string, where: number) {
  const handle = openSync(path, 'r+')
  writeSync(handle, Buffer.alloc(4096, 7), 0, 4096, where)
  closeSync(handle)
}

beforeEach(() => {
  dir = join(mkdtempSync(join(tmpdir(), 'db-')), 'user-data')
  track.mockReset()
  database = new AppDatabase({
    userDataDir: () => dir,
    scriptDir: dirname(import.meta.dirname),
    track,
    log: silentLog,
  })
})

afterEach(async () => {
  await database.close()
  rmSync(dirname(dir), { recursive: true })
})

describe('an intact database', () => {
  it('is created with the full schema, is readable only by its owner, and can be reopened', async () => {
    expect(() => database.getInstance()).toThrow('Database not initialized')
    await database.initialize()
    const applied = () => database.getInstance().prepare('SELECT * FROM _migrations ORDER BY name').all()
    const first = applied()
    expect(first).toHaveLength(readdirSync(MIGRATIONS_DIR).length)
    expect([file(), dir].every(isPrivate)).toBe(true)
    insertBrand(database.getInstance(), 'a')

    await database.close()
    await database.close()
    database.forceCloseForExit()
    expect(() => database.getInstance()).toThrow('Database not initialized')
    expect(readdirSync(dir)).toEqual(['velmora.db'])

    await database.initialize()
    expect(applied()).toEqual(first)
    expect(brands()).toEqual(['a'])
    expect(track).not.toHaveBeenCalled()
  })

  it('keeps its data after a forced close', async () => {
    await database.initialize()
    insertBrand(database.getInstance(), 'a')
    database.forceCloseForExit()
    await database.initialize()
    expect(brands()).toEqual(['a'])
  })
})

describe('the backup', () => {
  it('is renewed after a day, and never replaced by a corrupt or incomplete copy', async () => {
    await database.initialize()
    await database.backup()
    const first = statSync(file('.backup')).mtimeMs

    const age = (hours: number) => {
      const time = new Date(Date.now() - hours * 3_600_000)
      utimesSync(file('.backup'), time, time)
      return statSync(file('.backup')).mtimeMs
    }
    const young = age(23.9)
    await database.backup()
    expect(statSync(file('.backup')).mtimeMs).toBe(young)
    age(24)
    await database.backup()
    expect(statSync(file('.backup')).mtimeMs).toBeGreaterThanOrEqual(first)

    const old = age(30)
    const reader = new Database(file(), { readonly: true })
    const reading = reader.prepare('SELECT name FROM _migrations').iterate()
    reading.next()
    insertBrand(database.getInstance(), 'a')
    database.getInstance().pragma('busy_timeout = 10')
    await database.backup()
    reading.return?.()
    reader.close()
    damage(file(), 4096 * 20)
    await database.backup()
    expect(statSync(file('.backup')).mtimeMs).toBe(old)
    expect(events()).toEqual(['backup false', 'backup false'])
    expect(readdirSync(dir).filter(name => name.includes('backup'))).toEqual(['velmora.db.backup'])
  })

  // Windows makes no sparse files by itself.
  it.skipIf(process.platform === 'win32')(
    'is not begun where it would fill the disk, and is tried again hours later',
    async () => {
      await database.initialize()
      const size = statSync(file()).size
      truncateSync(file(), 300 * 2 ** 20) // A quit does not wait for a copy of this size.
      await database.backupIfQuick()
      truncateSync(file(), 2 ** 43) // A sparse file, larger than the disk.
      expect(await database.backup()).toBe('lacks-space')
      truncateSync(file(), size)
      await database.backup()
      expect(readdirSync(dir).filter(name => name.includes('backup'))).toEqual([])
      vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 6 * 3_600_000)
      await database.backup()
      vi.restoreAllMocks()
      expect(existsSync(file('.backup'))).toBe(true)
    },
  )

  it('leaves no partial copy and the earlier backup when the disk fills up', async () => {
    await database.initialize()
    await database.backup()
    const yesterday = new Date(Date.now() - 86_400_000)
    utimesSync(file('.backup'), yesterday, yesterday)
    const earlier = digest(file('.backup'))
    const settings = () => database.getInstance().pragma('wal_autocheckpoint')
    const before = settings()
    vi.mocked(fsPromises.open).mockRejectedValueOnce(new Error('no space left on device'))
    for (const _ of ['failed', 'not yet tried again']) await database.backup()
    expect([digest(file('.backup')), settings()]).toEqual([earlier, before])
    expect(readdirSync(dir).filter(name => name.includes('backup'))).toEqual(['velmora.db.backup'])
    expect(track.mock.calls).toMatchObject([
      [
        'sys_db_operation_error',
        { operation: 'backup', db_file: 'velmora.db', error_message: 'no space left on device' },
      ],
    ])
  })

  it('is made again on the same day once the user has a first brand', async () => {
    await database.initialize()
    for (const id of ['__system__', 'a', 'b']) {
      insertBrand(database.getInstance(), id)
      await database.backupIfQuick()
      await database.backup() // On a busy computer, the quit would not have waited to the end.
    }
    await database.close()
    expect(readdirSync(dir)).toEqual(['velmora.db', 'velmora.db.backup'])
    rmSync(file())
    await database.initialize()
    expect(brands()).toEqual(['__system__', 'a'])
  })

  it('leaves the database locked, so that another program cannot delete the log that is in use', async () => {
    await database.initialize()
    await database.backup()
    const takeOver = `new (require('better-sqlite3'))(process.argv[1], { timeout: 0 })
      .exec('PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE')`
    expect(() => execFileSync(process.execPath, ['-e', takeOver, file()], { stdio: 'pipe' })).toThrow(
      'SQLITE_BUSY',
    )
  })

  it('is taken while the application runs, and abandoned when it quits', async () => {
    await database.initialize()
    const saving = database.backup()
    insertBrand(database.getInstance(), 'meanwhile')
    await saving
    expect(existsSync(file('.backup'))).toBe(true)
    expect(brands()).toEqual(['meanwhile'])

    rmSync(file('.backup'))
    const interrupted = database.backup()
    await database.close()
    await interrupted
    expect(readdirSync(dir)).toEqual(['velmora.db'])
    expect(track).not.toHaveBeenCalled()
  })
})

describe('a damaged database', () => {
  /** Creates a backup with brand a, then a database with brands a and b whose last change is still in the WAL. */
  async function prepare({ backup = true } = {}) {
    await database.initialize()
    insertBrand(database.getInstance(), 'a')
    if (backup) await database.backup()
    await database.close()
    await database.initialize()
    const db = database.getInstance()
    db.pragma('wal_autocheckpoint = 0')
    insertBrand(db, 'b')
    const log = readFileSync(file('-wal'))
    await database.close()
    writeFileSync(file('-wal'), log)
    track.mockReset()
  }

  it.each([
    { harmed: 'in its middle, a log beside it', harm: () => damage(file(), 4096 * 40), keepsLog: true },
    { harmed: 'on its first page', harm: () => damage(file(), 0), keepsLog: false },
    { harmed: 'by losing everything', harm: () => writeFileSync(file(), ''), keepsLog: false },
    { harmed: 'by vanishing', harm: () => rmSync(file()), keepsLog: false },
  ])('$harmed is replaced by the backup and set aside', async ({ harm, keepsLog }) => {
    await prepare()
    if (!keepsLog) rmSync(file('-wal'))
    harm()
    const damaged = keepsLog && digest(file())
    await database.initialize()
    expect(brands()).toEqual(['a'])
    if (keepsLog)
      expect([digest(file('.damaged')), existsSync(file('.damaged-wal'))]).toEqual([damaged, true])
    expect(events()).toEqual(['integrity_check false', 'integrity_check true'])
    expect(database.restoredFrom).toEqual(statSync(file('.backup')).mtime)
    expect(existsSync(file('.restored'))).toBe(false)
    insertBrand(database.getInstance(), 'c')
  })

  it.each([
    { start: 'a proper end', found: 'archived', prepare: () => {} },
    { start: 'a sudden end', found: 'active', prepare: () => writeFileSync(file('-wal'), '') },
    {
      start: 'two days without a backup',
      found: 'active',
      prepare: () => utimesSync(file('.backup'), new Date(0), new Date(0)),
    },
  ])('with a wrong index, if large, is $found after $start', async ({ found, prepare }) => {
    await database.initialize()
    insertBrand(database.getInstance(), 'a')
    await database.backup()
    const db = database.getInstance().unsafeMode()
    const index = "name = 'idx_brands_status'"
    db.exec(`
      PRAGMA writable_schema = ON;
      CREATE TEMP TABLE kept AS SELECT * FROM sqlite_schema WHERE ${index};
      DELETE FROM sqlite_schema WHERE ${index};
      PRAGMA writable_schema = RESET`)
    db.exec(`
      UPDATE brands SET status = 'archived';
      PRAGMA writable_schema = ON;
      INSERT INTO sqlite_schema SELECT * FROM kept`)
    await database.close()
    truncateSync(file(), 100 * 2 ** 20)
    prepare()
    await database.initialize()
    const status = database.getInstance().prepare("SELECT status FROM brands WHERE id = 'a'").pluck()
    expect(status.get()).toBe(found)
  })

  it.each([0, 4096 * 20])('stays untouched without an intact backup (damage at %i)', async where => {
    await prepare({ backup: false })
    damage(file(), where)
    const before = digest(file())
    await expect(database.initialize()).rejects.toMatchObject({
      code: 'database_error',
      message: expect.stringContaining(
        `no backup exists at ${file('.backup')}. Please remove the corrupted velmora.db`,
      ),
      details: { damagedFiles: [file()] },
    })
    writeFileSync(file('.backup'), 'not a database at all')
    await expect(database.initialize()).rejects.toMatchObject({
      message: expect.stringContaining('Backup is also corrupted. Please remove velmora.db and'),
      details: { damagedFiles: [file(), file('.backup')] },
    })
    expect(() => database.getInstance()).toThrow('Database not initialized')
    expect(digest(file())).toBe(before)
    expect(existsSync(file('.damaged'))).toBe(false)
  })

  it('that vanished is still restored after a failed attempt', async () => {
    await prepare()
    for (const suffix of ['', '-wal']) rmSync(file(suffix))
    mkdirSync(file('.restored'))
    await expect(database.initialize()).rejects.toThrow('Failed to restore from backup')
    expect(existsSync(file())).toBe(false)
    rmSync(file('.restored'), { recursive: true })
    await database.initialize()
    expect(brands()).toEqual(['a'])
  })

  it('does not replace the damaged file of an earlier restore', async () => {
    await prepare()
    rmSync(file('-wal'))
    for (const content of ['first damage', 'second damage']) {
      writeFileSync(file(), content)
      await database.initialize()
      await database.close()
    }
    expect(['.damaged.1', '.damaged'].map(suffix => readFileSync(file(suffix), 'utf8'))).toEqual([
      'first damage',
      'second damage',
    ])
  })

  // On Windows a folder has the size of an empty file.
  it.skipIf(process.platform === 'win32')(
    'is not assumed when the file merely cannot be opened',
    async () => {
      await prepare()
      rmSync(file())
      mkdirSync(file())
      await expect(database.initialize()).rejects.toMatchObject({
        code: expect.stringContaining('SQLITE_CANTOPEN'),
      })
      expect(existsSync(file('.damaged'))).toBe(false)
      expect(track).not.toHaveBeenCalled()
    },
  )
})
