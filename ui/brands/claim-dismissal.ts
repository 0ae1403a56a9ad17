/** Remembers, per account, that the user postponed the offer to import a brand from the web site. */
const PREFIX = 'brand-claim-dismissed:'

/** Ignores storage errors: the dismissal is then simply not remembered. */
function attempt<T>(use: () => T): T | undefined {
  try {
    return use()
  } catch {
    return undefined
  }
}

export const isBrandClaimDismissed = (accountId: string | undefined) =>
  !!accountId && attempt(() => localStorage.getItem(PREFIX + accountId)) === '1'
export const setBrandClaimDismissed = (accountId: string) =>
  attempt(() => localStorage.setItem(PREFIX + accountId, '1'))
export const clearBrandClaimDismissed = (accountId: string) =>
  attempt(() => localStorage.removeItem(PREFIX + accountId))

export const clearAllBrandClaimDismissed = () =>
  attempt(() => {
    for (const key of Object.keys(localStorage)) if (key.startsWith(PREFIX)) localStorage.removeItem(key)
  })
