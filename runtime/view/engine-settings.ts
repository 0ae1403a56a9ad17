import { proxiesWithLogin } from '../engine/proxies'
import type { Switches } from '../engine/switches'

// Nobody sees this engine's own dialogs, and a page takes no input while one is open. Everything that would open one
// is therefore refused here, for every frame at once.

const BLOCK = 2
const choosers = ['usb', 'serial', 'hid', 'bluetooth', 'file_system_read', 'file_system_write']

/** Written to the profile's preferences before the engine starts. */
export const viewEngineSettings = {
  // Any other scheme would ask to open a native application, or open one without asking ("mailto:").
  policy: {
    url_blocklist: ['*'],
    url_allowlist: ['http', 'https', 'about', 'blob', 'data', 'chrome-extension'].map(name => `${name}://*`),
  },
  // On a scaled display the remembered window shrinks with every start, until it has no room left for a page.
  browser: { window_placement: null },
  printing: { enabled: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  profile: {
    // The engine would check each password that is entered against its maker's list of leaked ones.
    password_manager_leak_detection: false,
    // Login forms often lie in a frame of another site, which needs its cookies.
    cookie_controls_mode: 0,
    default_content_setting_values: Object.fromEntries(choosers.map(name => [`${name}_guard`, BLOCK])),
  },
}

/** Written to the settings that the engine keeps for all profiles. */
export const viewEngineState = {
  // Leaves out the schemes that always ask for a password, except for proxies whose password is known. Other company
  // proxies use the remaining two without asking.
  auth: { schemes: 'ntlm,negotiate', http_auth_allowed_for_origins: proxiesWithLogin },
}

export const viewEngineSwitches: Switches = {
  'mute-audio': true,
  'deny-permission-prompts': true,
  'disable-blink-features': 'GetDisplayMedia,WebShare',
  // A headless engine reports no pointer, so menus that open on hover would stay closed.
  'blink-settings': 'primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
  // Applies until a view reports the real screen.
  'screen-info': '{1920x1080}',
}
