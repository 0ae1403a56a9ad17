import { AI_PLATFORMS } from '../../common/ai-platforms'
import type { Authenticate } from '../accounts/api'
import { ok, type Routes } from '../http/call'
import type { PracticePlatform } from '../practice/platform'
import type { Settings } from '../settings'

export interface PlatformStatus {
  name: string
  isActive: boolean
  how: string
}

/** Which AI platforms the application can ask, and how. */
export class Manifest {
  constructor(
    private readonly settings: Settings,
    private readonly practice: PracticePlatform,
  ) {}

  platforms() {
    const real = AI_PLATFORMS.map(({ code, name }) => ({
      code,
      name,
      execution_mode: 'server_api',
      is_active: this.settings.model(code) !== undefined,
    }))
    // Invented answers must not mix with real ones, unless the user wants them to.
    const { practice } = this.settings
    const isPracticing =
      practice === 'on' || (practice === 'auto' && !real.some(({ is_active }) => is_active))
    return [...real, this.practice.describe(isPracticing)]
  }

  summary(): PlatformStatus[] {
    return this.platforms().map(({ name, is_active, execution_mode }) => ({
      name,
      isActive: is_active,
      how: execution_mode === 'browser' ? '网页提问' : '接口提问',
    }))
  }
}

export const manifestRoutes = (authenticate: Authenticate, manifest: Manifest): Routes => ({
  'GET /api/v1/ai-platforms/manifest': authenticate(() => ok({ platforms: manifest.platforms() })),
})
