import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { build } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { AppDatabase } from './app-database'
import { silentLog } from './testing'

const KILLS = 10

const main = dirname(import.meta.dirname)
const dir = mkdtempSync(join(tmpdir(), 'db-sudden-end-'))

beforeAll(async () => {
  symlinkSync(join(dirname(main), 'node_modules'), join(dir, 'node_modules'), 'junction')
  await build({
    configFile: false,
    logLevel: 'error',
    build: {
      ssr: join(main, 'db/testing-writer.ts'),
      outDir: dir,
      target: 'node20',
      rollupOptions: { output: { entryFileNames: 'writer.mjs' } },
    },
    ssr: { external: true },
  })
})
afterAll(() => rmSync(dir, { recursive: true }))

/** Starts a process that writes to the database, kills it, and returns what it had reported until then. */
async function writeAndDie(userDataDir: string, afterOpening: boolean) {
  const writer = spawn(process.execPath, [join(dir, 'writer.mjs'), userDataDir, main], {
    stdio: ['ignore', 'ignore', 'inherit', 'pipe'],
  })
  let told = ''
  const reports = writer.stdio[3]!.on('data', text => (told += text))
  if (afterOpening) await once(reports, 'data')
  await setTimeout(Math.random() * 100)
  writer.kill('SIGKILL')
  await once(writer, 'close')
  return told.split('\n').slice(0, -1)
}

test('writes that were reported as stored survive a killed process', async () => {
  const userDataDir = join(dir, 'user-data')
  const track = () => {
    throw new Error('The database was damaged')
  }
  const database = new AppDatabase({ userDataDir: () => userDataDir, scriptDir: main, track, log: silentLog })
  const told: string[] = []
  for (let kill = 0; kill < KILLS; kill++) {
    told.push(...(await writeAndDie(userDataDir, kill % 4 > 0)))
    await database.initialize()
    const ids = (sql: string) => new Set(database.getInstance().prepare(sql).pluck().all())
    const stored: Record<string, Set<unknown>> = {
      brand: ids('SELECT id FROM brands'),
      questions: ids('SELECT brand_id FROM geo_questions GROUP BY brand_id HAVING count(*) = 20'),
      tasks: ids('SELECT brand_id FROM cron_tasks GROUP BY brand_id HAVING count(*) = 4'),
    }
    const missing = told.filter(line => {
      const [what, id] = line.split(' ')
      return !stored[what].has(id)
    })
    expect(missing).toEqual([])
    await database.close()
  }
  expect(told.length).toBeGreaterThan(KILLS)
})
