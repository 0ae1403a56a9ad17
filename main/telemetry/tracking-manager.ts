import { randomUUID } from 'node:crypto'
import { setting } from '../../common/settings'
import { attachErrorStackIfNeeded, type TrackingEvent } from '../../common/usage-events'
import type { Application, Off } from '../../runtime/types'
import { log } from '../base/log'
import type { ProcessState } from '../base/process-state'
import { getPendingEventsPath } from '../base/user-data'
import type { AppSettingsRepo } from '../db/app-settings-repo'
import { reportPreviousCrashes } from './crash-dumps'
import { describeContext, hasProxy, toSanitizedJson } from './event-context'
import { EventQueue, MAX_ATTEMPTS, type TrackingQueueEvent } from './event-queue'
import { getUploadUrl, hashProfileId, isNetworkFailure, uploadEvent } from './event-upload'
import { findSslAnomaly } from './ssl-anomaly'

const UPLOAD_INTERVAL_MS = 10_000
const BATCH_SIZE = 30
const REQUESTS_IN_FLIGHT = 5

/** These events are sent immediately, because the process may exit before the next upload pass. */
const criticalEvents = new Set<string>([
  'sys_process_crash',
  'sys_unhandled_exception',
  'sys_native_load_failure',
  'sys_ssl_handshake_anomaly',
  'sys_port_bind_collision',
] satisfies TrackingEvent[])

/**
 * Collects usage events, sends them in the background and saves unsent ones across restarts. Queuing an event never
 * blocks or throws.
 */
export class TrackingManager {
  readonly #sessionId = randomUUID()
  #deviceId = ''
  #initialized = false
  #isSyncing = false
  readonly #queue: EventQueue
  #hasReportedOwnEndpoint = false
  readonly #stops: Off[] = []

  constructor(
    private readonly application: Application,
    private readonly settings: AppSettingsRepo,
    userDataDir: string,
    private readonly state: ProcessState,
  ) {
    this.#queue = new EventQueue(getPendingEventsPath(userDataDir))
  }

  /** Called once, when the database is open. */
  async initialize() {
    try {
      this.#initialized = true
      if (this.#isDisabled) {
        log.warn('[TrackingManager] OPENPANEL_CLIENT_ID is not configured. Telemetry is disabled.')
        this.#queue.clear()
        return
      }
      log.info('[TrackingManager] Initializing, endpoint:', getUploadUrl())
      this.#deviceId = this.#getOrCreateDeviceId()
      this.#queue.loadSync()
      const timer = setInterval(() => this.#triggerSync(), UPLOAD_INTERVAL_MS)
      const stopListening = this.application.on('resume', () => {
        log.info('[TrackingManager] System resumed, triggering immediate sync...')
        this.#triggerSync()
      })
      this.#stops.push(() => clearInterval(timer), stopListening)
      void reportPreviousCrashes(this.application.crashDumpsPath, this.track)
      this.#triggerSync()
    } catch (error) {
      log.error('[TrackingManager] Failed to initialize TrackingManager:', error)
    }
  }

  destroy() {
    for (const stop of this.#stops.splice(0)) stop()
  }

  /** Also accepts any string, because event names from the window are not checked against the catalogue. */
  readonly track = (name: TrackingEvent | (string & {}), properties: Record<string, unknown> = {}) => {
    if (this.#isDisabled) return
    const timed = name === 'sys_app_startup' ? { ...properties, ...this.#measureStartup() } : properties
    this.#enqueue('track', this.#getProfileId(), attachErrorStackIfNeeded(name, timed), name)
  }

  /** Attributes subsequent events to a signed-in user. */
  identify(profileId: string, traits: Record<string, unknown> = {}) {
    if (this.#isDisabled) return
    try {
      this.settings.set('profile_id', profileId)
    } catch (error) {
      log.error('[TrackingManager] Failed to save profile_id to app_settings:', error)
    }
    this.#enqueue('identify', profileId, traits)
  }

  /** Attributes subsequent events to the device again. */
  clear() {
    try {
      this.settings.delete('profile_id')
    } catch (error) {
      log.error('[TrackingManager] Failed to clear profile_id from app_settings:', error)
    }
  }

  /** Reports the error if it is a TLS error, and returns whether it was. */
  trackSslAnomalyIfAny(error: unknown, domainContext?: string): boolean {
    const code = findSslAnomaly(error)
    if (!code) return false
    const domain = domainContext ? hostOf(domainContext) : 'unknown_domain'
    // A report about the analytics endpoint is sent to that endpoint, so each failed report would cause another.
    if (domain === hostOf(getUploadUrl())) {
      if (this.#hasReportedOwnEndpoint) return false
      this.#hasReportedOwnEndpoint = true
    }
    this.track('sys_ssl_handshake_anomaly', {
      domain,
      system_proxy: hasProxy() ? 'http_proxy' : 'direct',
      ssl_error_code: code,
    })
    return true
  }

  /** Synchronous, so that crash handlers and the quit can rely on it. */
  savePendingEventsSync() {
    this.#queue.saveSync()
  }

  /** Runs one upload pass. Does nothing if a pass is already running. */
  async flushQueue() {
    if (this.#isSyncing) return
    this.#isSyncing = true
    try {
      if (!this.application.isOnline()) return
      const waiting = this.#queue.first(BATCH_SIZE)
      if (!waiting.length) return
      const done = new Set<string>()
      const failures: unknown[] = []
      let isUnreachable = false

      const sendUntilEmpty = async () => {
        while (waiting.length && !isUnreachable) {
          const event = waiting.shift()!
          try {
            await uploadEvent(event)
            done.add(event.id)
          } catch (error) {
            this.#reportUploadFailure(event, error)
            failures.push(error)
            if (++event.attempts >= MAX_ATTEMPTS) done.add(event.id)
            isUnreachable ||= isNetworkFailure(error) || !this.application.isOnline()
          }
        }
      }
      await Promise.all(Array.from({ length: REQUESTS_IN_FLIGHT }, sendUntilEmpty))

      if (failures.length)
        log.error('[TrackingManager] Concurrency limit execution encountered error:', String(failures[0]))
      this.#queue.remove(done)
    } finally {
      this.#isSyncing = false
    }
  }

  get #isDisabled() {
    return this.#initialized && !setting('analyticsClientId')
  }

  #triggerSync() {
    if (this.#initialized && !this.#isDisabled) void this.flushQueue()
  }

  #enqueue(
    type: TrackingQueueEvent['type'],
    profileId: string,
    properties: Record<string, unknown>,
    name?: string,
  ) {
    const context = describeContext(this.application, this.#deviceId, this.#sessionId)
    this.#queue.push({
      id: randomUUID(),
      type,
      name,
      profile_id: hashProfileId(profileId),
      properties: toSanitizedJson({ ...properties, ...context }),
      created_at: new Date().toISOString(),
      attempts: 0,
      status: 'pending',
    })
    if (this.#queue.length >= BATCH_SIZE || (name && criticalEvents.has(name))) this.#triggerSync()
  }

  #reportUploadFailure(event: TrackingQueueEvent, error: unknown) {
    if (error instanceof Error && 'code' in error && error.code === 'network_error') {
      log.error(`[TrackingManager] Network error submitting event: ${error.message}`)
      this.trackSslAnomalyIfAny(error.cause, getUploadUrl())
    }
    log.warn(`[TrackingManager] Failed to sync tracking event ${event.id}:`, String(error))
  }

  #getProfileId(): string {
    try {
      const profileId = this.settings.get('profile_id')
      if (profileId) return profileId
    } catch {}
    return this.#deviceId || 'anonymous_device'
  }

  #getOrCreateDeviceId(): string {
    try {
      const known = this.settings.get('device_id')
      if (known) return known
      const deviceId = randomUUID()
      this.settings.set('device_id', deviceId)
      return deviceId
    } catch (error) {
      log.error('[TrackingManager] Failed to read/create device_id from DB:', error)
      return randomUUID()
    }
  }

  #measureStartup() {
    const { mainProcessStartTime, mainInitMs, isWarmStartup } = this.state
    const total = Date.now() - mainProcessStartTime
    const main = mainInitMs ?? total
    return {
      total_startup_ms: total,
      main_init_ms: main,
      renderer_load_ms: total - main,
      startup_type: isWarmStartup ? 'warm' : 'cold',
    }
  }
}

function hostOf(address: string): string {
  if (!/^https?:\/\//i.test(address)) return address
  try {
    return new URL(address).hostname
  } catch {
    return address
  }
}
