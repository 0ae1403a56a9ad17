export const OVERLAY_ID = '__velmora_overlay'
export const BANNER_ID = '__velmora_brand_banner'

export const KEY_EVENTS = ['keydown', 'keypress', 'keyup'] as const
export const FOCUS_EVENTS = ['focusin', 'focus'] as const

declare global {
  // These two are set in the same evaluation, just before the overlay is injected.
  var __velmora_brandName: string | null | undefined
  var __velmora_pointer: { x: number; y: number } | undefined
  var __velmora_keyblocker: ((event: KeyboardEvent) => void) | null | undefined
  var __velmora_focusblocker: ((event: Event) => void) | null | undefined
}
