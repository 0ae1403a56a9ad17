/** Remembers, per account, that the offer to take over a brand from the web site was put off. */
const PREFIX = 'brand-claim-dismissed:'

/** A storage that fails remembers nothing, and nobody is disturbed. */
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
