const keyOf = (brandId: string) => `velmora_pending_init_chat:${brandId}`

/** Marks new brands whose first analysis has not been asked for yet. The mark survives leaving and restarting. */
export const pendingInitialization = {
  has: (brandId: string) => localStorage.getItem(keyOf(brandId)) !== null,
  add: (brandId: string) => localStorage.setItem(keyOf(brandId), 'true'),
  delete: (brandId: string) => localStorage.removeItem(keyOf(brandId)),
}
