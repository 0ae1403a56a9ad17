import { existsSync } from 'node:fs'

/** Command-line switches by name, without dashes. `true` stands for a switch without a value. */
export type Switches = Record<string, string | true>

/** The browser's background requests go to this local address, where nothing listens. */
const nowhere = 'https://nowhere.localhost/'

const common: Switches = {
  'remote-debugging-pipe': 'cbor',
  // On Windows, Chrome restarts itself when run as administrator and Edge for its compatibility layer. Both would lose
  // the pipes.
  'do-not-de-elevate': true,
  'edge-skip-compat-layer-relaunch': true,
  'no-first-run': true,
  'no-default-browser-check': true,
  // Hides the browser's warning bars about switches, crashes and missing API keys.
  'test-type': true,
  'disable-background-networking': true,
  'disable-component-update': true,
  'disable-sync': true,
  'disable-quic': true,
  'disable-extensions': true,
  'gaia-url': nowhere,
  'google-apis-url': nowhere,
  'component-updater': `url-source=${nowhere},disable-pings`,
  // Timers and automation keep full speed while a window is covered or minimised.
  'disable-backgrounding-occluded-windows': true,
  'disable-renderer-backgrounding': true,
  'disable-background-timer-throttling': true,
  // The system's keyring would ask for a password at the first start.
  'password-store': 'basic',
  'disable-features':
    'WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup,SpareRendererForSitePerProcess,Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,NetworkTimeServiceQuerying',
}

/** Saves 50 MB by not emulating a graphics card. */
const withoutGraphicsCard: Switches = { 'disable-gpu': true, 'disable-software-rasterizer': true }
const hasGraphicsCard = () => process.platform !== 'linux' || existsSync('/dev/dri') || existsSync('/dev/dxg')

/** The engine's sandbox does not work for root. */
const asRoot: Switches = { 'no-sandbox': true }

const lists = new Set(['disable-features', 'enable-features'])

/** The engine uses only the last of two equal switches, so feature lists are joined. Other values are replaced. */
export function mergeSwitches(...all: Switches[]): Switches {
  const merged: Switches = {}
  for (const [name, value] of all.flatMap(Object.entries))
    if (name === 'accept-lang') merged[name] = withoutWeights(String(value))
    else merged[name] = lists.has(name) && merged[name] ? `${merged[name]},${value}` : value
  return merged
}

/** The engine adds quality values to the language list itself and would treat ours as part of the names. */
const withoutWeights = (languages: string) => languages.replace(/;q=[\d.]+/g, '')

export const toArguments = (switches: Switches) =>
  Object.entries(switches).map(([name, value]) => (value === true ? `--${name}` : `--${name}=${value}`))

export const engineSwitches = (own: Switches) =>
  mergeSwitches(
    common,
    hasGraphicsCard() ? {} : withoutGraphicsCard,
    process.getuid?.() === 0 ? asRoot : {},
    own,
  )
