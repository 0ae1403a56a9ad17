/** Returns true if the address names this computer. */
export const isLoopbackUrl = (url: string) =>
  URL.canParse(url) && /^((.+\.)?localhost|127(\.\d+){3}|\[::1\])$/.test(new URL(url).hostname)
