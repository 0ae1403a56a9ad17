/*
 * Bundles a worker script into a temporary folder, starts an agent host that uses it, and passes
 * the host to the benchmark. Hosts and the workers described by `newWorker` share one test
 * database, so a brand inserted for a worker is visible to the host.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { type AgentHost, createAgentHost } from '../../main/agent-host/agent-host'
import { log } from '../../main/base/log'
import type { BrowserHost } from '../../main/browser/browser-host'
import { PageGate } from '../../main/browser/page-gate'
import { insertBrand, openTestDatabase } from '../../main/db/testing'
import { nodeProcess } from '../../scripts/build.mjs'

export const TESTING_WORKER = 'main/agent-host/testing-worker.ts'

const db = openTestDatabase()

/** Runs the work with an agent host whose workers are built from the given script. */
export async function withAgentHost(entry: string, work: (host: AgentHost) => Promise<void>) {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-bench-'))
  // Makes Node load `worker.js` as an ES module, and the link below lets its bare imports resolve
  // from outside the project.
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  symlinkSync(join(import.meta.dirname, '../../node_modules'), join(folder, 'node_modules'))
  await build(nodeProcess(entry, folder, 'worker.js'))
  log.transports.console.level = false
  const host = createAgentHost({
    db,
    userDataDir: folder,
    workerPath: join(folder, 'worker.js'),
    isPackaged: false,
    domainHandlers: {},
    getBrowserHost: () => ({}) as BrowserHost,
    pageGate: new PageGate({ getOccupancy: () => null, claimPage: async () => {} }),
    track() {},
    broadcast() {},
    pushBrands() {},
  })
  try {
    await work(host)
  } finally {
    // The workers stop before the folder with their script is deleted, even if the work throws.
    await host.pool.stopAll()
    rmSync(folder, { recursive: true })
  }
}

/**
 * Only the brand differs between calls, and its random name keeps the inserted brands apart.
 */
export const newWorker = () => ({
  accountId: 'account',
  brandId: insertBrand(db, crypto.randomUUID()),
  threadId: 'thread',
})
