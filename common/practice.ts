/** The platform with invented answers that the local service offers. */
export const PRACTICE_PLATFORM = 'practice'
/** The invented brand that the practice platform's answers speak of. */
export const PRACTICE_BRAND = '禾烛'

interface Offered {
  code: string
  isAvailable: boolean
}

interface TrackedBrand {
  name: string
  enabled_platforms: string[]
  /** Whether its platforms have been chosen once. */
  platforms_initialized: boolean
}

export const isPracticeBrand = ({ name }: { name: string }) => name.trim() === PRACTICE_BRAND

/** Only the local service lists the practice platform, and there a real platform is available once it has a key. */
export const usesKeys = (platforms: readonly { code: string }[]) =>
  platforms.some(({ code }) => code === PRACTICE_PLATFORM)

export const isPracticeAvailable = (platforms: readonly Offered[]) =>
  platforms.some(({ code, isAvailable }) => code === PRACTICE_PLATFORM && isAvailable)

/** The first key ends the practice, because every run of the agent then costs money. */
export const hasPracticeEnded = (platforms: readonly Offered[]) =>
  usesKeys(platforms) && !isPracticeAvailable(platforms)

/** Returns the codes of the platforms that can be asked and give real answers. */
export const realPlatforms = (platforms: readonly Offered[]) =>
  platforms
    .filter(({ code, isAvailable }) => isAvailable && code !== PRACTICE_PLATFORM)
    .map(({ code }) => code)

/** Returns the codes of the platforms that a brand is tracked on before anybody has chosen any. */
const firstPlatforms = (brand: { name: string }, platforms: readonly Offered[]) =>
  isPracticeBrand(brand) && isPracticeAvailable(platforms) ? [PRACTICE_PLATFORM] : realPlatforms(platforms)

/** Tells whether a real brand was left with nothing but the practice platform when the practice ended. */
const isLeftInPractice = (brand: TrackedBrand, platforms: readonly Offered[]) =>
  !isPracticeBrand(brand) &&
  hasPracticeEnded(platforms) &&
  brand.enabled_platforms.length > 0 &&
  brand.enabled_platforms.every(code => code === PRACTICE_PLATFORM)

/** Tells whether a brand is tracked on its first platforms, because no others have been chosen for it. */
export const hasFirstPlatforms = (brand: TrackedBrand, platforms: readonly Offered[]) =>
  (!brand.platforms_initialized && brand.enabled_platforms.length === 0) || isLeftInPractice(brand, platforms)

/** Returns the codes of the platforms that a brand's questions are asked on. */
export const trackedPlatforms = (brand: TrackedBrand, platforms: readonly Offered[]) =>
  hasFirstPlatforms(brand, platforms) ? firstPlatforms(brand, platforms) : brand.enabled_platforms
