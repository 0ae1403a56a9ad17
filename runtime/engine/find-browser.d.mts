/** The installed Chromium-family browser, or the one that VELMORA_BROWSER names. */
export function findBrowser(
  env?: Record<string, string | undefined>,
  platform?: NodeJS.Platform,
): string | undefined
