import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Database } from 'better-sqlite3'
import { onTestFinished, vi } from 'vitest'
import type { BrowserOccupancyInfo } from '../../common/browser-status'
import type { RunningService, ServiceOptions } from '../../service'
import { startTestService } from '../../service/testing'
import { setActiveAccountId } from '../accounts/active-account'
import { TokenStore } from '../accounts/token-store'
import type { BrowserHost } from '../browser/browser-host'
import { BrandRepo } from '../db/brand-repo'
import { GeoQuestionsRepo } from '../db/geo-questions-repo'
import { openTestDatabase } from '../db/testing'
import { createSearches } from './searches'
import { TestBrowser } from './testing'

export const BRAND_ID = 'brand'

export const OTHER_RUN: BrowserOccupancyInfo = {
  brandId: 'other',
  brandName: '砚光',
  triggerSource: 'cron_job',
  phase: 'running',
}

/** Sets up the searches for a signed-in user with a brand, against the project's own service. */
export async function openSearches(options: Partial<ServiceOptions> = {}) {
  const userDataDir = mkdtempSync(join(tmpdir(), 'search-'))
  onTestFinished(() => rmSync(userDataDir, { recursive: true }))
  const service = await startTestService(options)
  vi.stubEnv('VELMORA_SERVICE_URL', service.url)
  const session = await service.signUp('lin')
  signIn(userDataDir, session)

  const db = openTestDatabase()
  const browser = new TestBrowser()
  const services = {
    browserHost: browser as unknown as BrowserHost,
    occupancy: null as BrowserOccupancyInfo | null,
  }
  const broadcast = vi.fn()
  const linkCitations = vi.fn(async (_answerId: string) => {})
  return {
    broadcast,
    linkCitations,
    userDataDir,
    service,
    session,
    db,
    browser,
    services,
    ...createSearches({
      db,
      userDataDir,
      isServiceLocal: true,
      clientVersion: '1.8.0',
      track() {},
      broadcast,
      getBrowserHost: () => services.browserHost,
      scheduledRuns: { getOccupancy: () => services.occupancy, claimPage: async () => {} },
      linkCitations,
    }),
  }
}

export function signIn(userDataDir: string, session: Awaited<ReturnType<RunningService['signUp']>>) {
  const tokens = new TokenStore(userDataDir, session.accountId)
  tokens.setAccessToken(session.access_token)
  tokens.setRefreshToken(session.refresh_token)
  setActiveAccountId(userDataDir, session.accountId)
  return tokens
}

/** Adds a brand with the given tracked platforms and questions. */
export function addBrand(db: Database, platforms: string[], questions: readonly string[]) {
  new BrandRepo(db).create({ name: '禾烛', enabled_platforms: platforms }, { id: BRAND_ID })
  new GeoQuestionsRepo(db).syncQuestions(
    BRAND_ID,
    questions.map(question_content => ({ question_content, question_type: 2 })),
  )
}
