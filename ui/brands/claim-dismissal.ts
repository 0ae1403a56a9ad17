/** Remembers, per account, that the offer to take over a brand from the web site was put off. */
const PREFIX = 'brand-claim-dismissed:'

export const isBrandClaimDismissed = (accountId: string) => localStorage.getItem(PREFIX + accountId) === '1'
export const setBrandClaimDismissed = (accountId: string) => localStorage.setItem(PREFIX + accountId, '1')
export const clearBrandClaimDismissed = (accountId: string) => localStorage.removeItem(PREFIX + accountId)

export function clearAllBrandClaimDismissed() {
  for (const key of Object.keys(localStorage)) if (key.startsWith(PREFIX)) localStorage.removeItem(key)
}
