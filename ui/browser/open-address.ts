import { create } from 'zustand'
import { browserAPI } from '../bridge'

/** How many of the addresses that the user has entered are still loading. */
const useOpeningCount = create<number>()(() => 0)

export const useIsOpening = () => useOpeningCount(count => count > 0)

/** Opens an address for the user. Settles when the page has loaded or failed. */
export async function openAddress(url: string) {
  useOpeningCount.setState(count => count + 1)
  try {
    return await browserAPI.navigate({ url })
  } finally {
    useOpeningCount.setState(count => count - 1)
  }
}
