import type { Database } from 'better-sqlite3'
import type { WorkflowSyncResult } from '../../common/platform-search'
import { SYSTEM_BRAND_ID } from '../../common/schemas/brands'
import { loggingFetch } from '../accounts/request-log'
import { serviceAddress } from '../accounts/service-address'
import { getUsableAccessToken, replaceRefusedToken } from '../accounts/token-refresh'
import { TokenStore } from '../accounts/token-store'
import { log } from '../base/log'
import { ServiceBackoff } from '../base/service-backoff'
import { AppSettingsRepo } from '../db/app-settings-repo'
import { BrandRepo } from '../db/brand-repo'
import { PlatformRepo } from '../db/platform-repo'
import { WorkflowRepo, workflowIdOf } from '../db/workflow-repo'
import { failureText } from './blocking-failures'
import { type DeliveredPlatform, readManifest, reportOddSteps } from './manifest'

const LAST_SYNC_SETTING = 'workflow_last_sync_at'
const REQUEST_TIMEOUT_MS = 15_000

interface Options {
  userDataDir: string
  /** Called for every sync. */
  getAccountId: () => string | null | undefined
  serverUrl?: string
}

/** A failure that a retry may fix. Its message becomes the result's `error`. */
class SyncFailure extends Error {}
/** The user has to sign in again. The next sign-in starts a sync, which must not be delayed. */
class SessionEnded extends SyncFailure {}

/** Synchronises the stored platforms and workflows with the service. */
export class WorkflowSyncService {
  readonly #workflows: WorkflowRepo
  readonly #platforms: PlatformRepo
  #running: Promise<WorkflowSyncResult> | undefined
  readonly #backoff = new ServiceBackoff()

  constructor(
    private readonly db: Database,
    private readonly options: Options,
  ) {
    this.#workflows = new WorkflowRepo(db)
    this.#platforms = new PlatformRepo(db)
  }

  /** Never throws: without a response nothing changes. Calls made during a sync share its result. */
  syncAll(): Promise<WorkflowSyncResult> {
    this.#running ??= this.#sync().finally(() => {
      this.#running = undefined
    })
    return this.#running
  }

  async #sync(): Promise<WorkflowSyncResult> {
    const nothing = { ok: true, synced: 0, skipped: 0 }
    if (this.#backoff.isWaiting) return { ...nothing, error: 'backoff' }
    const accountId = this.options.getAccountId()
    if (!accountId || accountId === 'system') {
      log.info('[WorkflowSync] skipped: no active account')
      return nothing
    }
    try {
      const platforms = readManifest(await this.#fetchManifest(accountId))
      if (!platforms) throw new SyncFailure('invalid-manifest')
      const counts = this.applyManifest(platforms)
      new AppSettingsRepo(() => this.db).set(LAST_SYNC_SETTING, new Date().toISOString())
      this.#backoff.clear()
      log.info('[WorkflowSync] sync done:', `synced=${counts.synced} skipped=${counts.skipped}`)
      return { ok: true, ...counts }
    } catch (error) {
      const text = failureText(error)
      if (!(error instanceof SyncFailure)) log.warn('[WorkflowSync] syncAll failed, keep cache:', text)
      if (error instanceof SessionEnded) log.info('[WorkflowSync] skipped: the session has ended')
      else {
        const reason = error instanceof SyncFailure ? text : 'exception'
        log.warn('[WorkflowSync] skipped, backoff:', reason, this.#backoff.noteFailure())
      }
      return { ...nothing, error: text }
    }
  }

  async #fetchManifest(accountId: string): Promise<unknown> {
    const { userDataDir, serverUrl } = this.options
    const account = { accountId, serverUrl, tokenStore: new TokenStore(userDataDir, accountId) }
    const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS)
    const get = (token: string) =>
      loggingFetch(serviceAddress('/api/v1/ai-platforms/manifest', serverUrl), {
        headers: { Authorization: `Bearer ${token}` },
        signal,
      })
    const withoutToken = (reason: string) =>
      account.tokenStore.getRefreshToken() ? new SyncFailure(reason) : new SessionEnded(reason)
    const token = await getUsableAccessToken(account)
    if (!token) throw withoutToken('no-token')
    let reply = await get(token)
    if (reply.status === 401) {
      const newToken = await replaceRefusedToken(account, token)
      if (!newToken) throw withoutToken('refresh-failed')
      reply = await get(newToken)
    }
    if (!reply.ok) throw new SyncFailure(`http-${reply.status}`)
    return reply.json()
  }

  /** Applies the whole manifest in one transaction. */
  applyManifest(platforms: readonly DeliveredPlatform[]) {
    const counts = { synced: 0, skipped: 0 }
    this.db.transaction(() => {
      new BrandRepo(this.db).ensureSystemBrand()
      this.#platforms.upsertManifestPlatforms(
        platforms.map(platform => ({ ...platform, is_active: Boolean(platform.is_active) })),
      )
      for (const platform of platforms) {
        const changes = this.#applyWorkflow(platform)
        if (changes) counts.synced += changes
        else counts.skipped++
      }
    })()
    return counts
  }

  /** Returns the number of changed workflows. */
  #applyWorkflow(platform: DeliveredPlatform): number {
    const { code, execution_mode, is_active, browser_workflow: workflow } = platform
    const id = workflow?.id || workflowIdOf(code)
    if (!workflow || !is_active || execution_mode !== 'browser')
      return this.#workflows.deleteOfPlatform(code, id)

    const withdrawn = this.#workflows.deleteOthersOfPlatform(code, id)
    const revision = typeof workflow.revision === 'number' ? workflow.revision : 0
    // An older revision is also accepted, because the service may roll back a broken workflow.
    if (revision && this.#workflows.find(id)?.revision === revision) return withdrawn
    reportOddSteps(id, workflow.steps)
    this.#workflows.replace({
      id,
      brand_id: SYSTEM_BRAND_ID,
      name: workflow.name ?? `${platform.name ?? code} 搜索`,
      description: workflow.description,
      target_url: workflow.target_url,
      steps: workflow.steps,
      anomaly_config: workflow.anomaly_config ? JSON.stringify(workflow.anomaly_config) : null,
      retry_policy: workflow.retry_policy || undefined,
      require_login: Boolean(workflow.require_login),
      fallback_to_agent: workflow.fallback_to_agent !== false,
      output_type: workflow.output_type ?? 'ai_search_result',
      platform_code: code,
      revision,
    })
    return 1
  }
}
