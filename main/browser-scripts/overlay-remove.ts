// Removes the overlay so that the user can use the page. The banner stays, since it does not block input.
import { FOCUS_EVENTS, KEY_EVENTS, OVERLAY_ID } from './_overlay'

document.getElementById(OVERLAY_ID)?.remove()

if (globalThis.__velmora_keyblocker) {
  for (const type of KEY_EVENTS) document.removeEventListener(type, globalThis.__velmora_keyblocker, true)
  globalThis.__velmora_keyblocker = null
}
if (globalThis.__velmora_focusblocker) {
  for (const type of FOCUS_EVENTS) document.removeEventListener(type, globalThis.__velmora_focusblocker, true)
  globalThis.__velmora_focusblocker = null
}
