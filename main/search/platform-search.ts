import type { PlatformSearchResult } from '../../common/platform-search'
import { log } from '../base/log'
import type { TriggerSource } from '../browser/browser-readiness'
import type { PlatformRepo } from '../db/platform-repo'
import type { AiSearchApiService, AiSearchRequest } from './ai-search-api'
import type { BrowserWorkflowSearchDriver } from './browser-search'
import { describeUnavailable } from './unavailable-platforms'

export interface PlatformSearchRequest extends AiSearchRequest {
  platformCode: string
  brandId: string
  /** Determines whether the search may wait for the user to hand the page back. */
  triggerSource?: TriggerSource
}

/** The single entry point for asking one AI platform one question. It stores nothing. */
export class AiPlatformSearchService {
  constructor(
    private readonly platformRepo: PlatformRepo,
    private readonly serverApiDriver: ServerApiSearchDriver,
    private readonly browserWorkflowDriver: BrowserWorkflowSearchDriver,
  ) {}

  async search(request: PlatformSearchRequest): Promise<PlatformSearchResult> {
    const platformCode = request.platformCode.trim()
    const refuse = (
      error: string,
      errorCode: string,
      executionMode: 'browser' | 'server_api' = 'browser',
    ) => ({
      success: false,
      platformCode,
      executionMode,
      durationMs: 0,
      error,
      errorCode,
    })
    if (!platformCode) return refuse('平台编码不能为空', 'INVALID_PLATFORM_CODE')
    const platform = this.platformRepo.findByCode(platformCode)
    if (platform?.is_active !== 1) {
      log.warn('[AiPlatformSearchService] Not offered:', platformCode)
      const reason = describeUnavailable([platformCode], this.platformRepo.listTrackable())
      return refuse(reason, 'PLATFORM_UNAVAILABLE', platform?.execution_mode)
    }
    const { execution_mode: mode } = platform
    log.info(`[AiPlatformSearchService] ${platformCode} by ${mode}`)
    const driver = mode === 'server_api' ? this.serverApiDriver : this.browserWorkflowDriver
    return driver.execute({ ...request, platformCode })
  }
}

/** Runs a search through the service. */
export class ServerApiSearchDriver {
  constructor(private readonly api: AiSearchApiService) {}

  async execute({ platformCode, ...request }: PlatformSearchRequest): Promise<PlatformSearchResult> {
    const result = await this.api.search(platformCode, request)
    const outcome = { platformCode, executionMode: 'server_api' as const, durationMs: result.durationMs }
    if (!result.success)
      return { success: false, ...outcome, error: result.error, errorCode: result.errorCode }
    const sources = result.sources.map(({ link, title, snippet }) => ({ url: link, title, snippet }))
    return { success: true, ...outcome, answer: result.answer, sources }
  }
}
