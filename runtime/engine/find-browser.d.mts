/** Returns the path of the browser named by VELMORA_BROWSER, or else of an installed Chromium-family browser. */
export function findBrowser(
  env?: Record<string, string | undefined>,
  platform?: NodeJS.Platform,
): string | undefined
