import type { Authenticate } from '../accounts/api'
import { ok, type Routes } from '../http/call'
import type { PracticePlatform } from '../practice/platform'
import { searchAccess } from '../providers/access'
import { PROVIDERS } from '../providers/providers'
import type { Settings } from '../settings'

/** Lists the AI platforms that the application can ask, and how it asks them. */
export class Manifest {
  readonly #settings: Settings
  readonly #practice: PracticePlatform

  constructor(settings: Settings, practice: PracticePlatform) {
    this.#settings = settings
    this.#practice = practice
  }

  platforms() {
    return [...this.#realPlatforms(), this.#practice.describe(this.isPractising())]
  }

  /** Invented answers must not mix with real ones, unless the user wants them to. */
  isPractising() {
    const { practice } = this.#settings
    return practice === 'auto' ? !this.hasKey() : practice === 'on'
  }

  hasKey() {
    return this.#realPlatforms().some(({ is_active }) => is_active)
  }

  #realPlatforms() {
    const values = this.#settings.read()
    return PROVIDERS.map(provider => ({
      code: provider.code,
      name: provider.name,
      execution_mode: 'server_api',
      is_active: searchAccess(values, provider).endpoint !== undefined,
    }))
  }
}

export const manifestRoutes = (authenticate: Authenticate, manifest: Manifest): Routes => ({
  'GET /api/v1/ai-platforms/manifest': authenticate(() => ok({ platforms: manifest.platforms() })),
})
