import type { Switches } from '../engine/switches'
import { centred, type Size } from './window-frame'

export const windowEngineSwitches: Switches = {
  // Each message reaches a page as a new script, which the cache would keep for minutes. Our pages load only once.
  // The page script calls the exposed function.
  // Without the last flag, the first stack trace of each file parses the whole file again.
  'js-flags': '--no-compilation-cache --expose-gc --no-enable-lazy-source-positions',
}

const settings = {
  download: { prompt_for_download: true },
  // Disabling the feature by a switch does not suppress the translation offer.
  translate: { enabled: false },
  // The download bubble belongs to a toolbar that our windows do not have.
  download_bubble: { partial_view_enabled: false },
}

const blank = ' '.repeat(250)

/**
 * The engine names a window after its first address, up to the "?", and shows that name until the page has a title. The
 * spaces push the address out of the title bar, also where a long title is shortened in the middle. The page itself
 * follows behind the "?", which this comment hides.
 */
export const START_PAGE_NAME = `${blank}text/html,<!${blank}_`

const usualScreen = { left: 0, top: 0, width: 1440, height: 900 }

/**
 * Returns the preferences to write before the start. They center the first window in the work area that the engine
 * recorded when it last closed a window.
 */
export const windowEngineSettings = (firstWindow?: Size) => (before: any) => {
  // Uses the system's title bar, which has no browser menu.
  const browser = { custom_chrome_frame: false }
  if (!firstWindow) return { ...settings, browser }
  const placementName = `_${START_PAGE_NAME}`
  const placements = before.browser?.app_window_placement ?? {}
  const noted = Object.values<any>(placements).find(entry => entry?.work_area_right)
  const screen = noted
    ? {
        left: noted.work_area_left,
        top: noted.work_area_top,
        width: noted.work_area_right - noted.work_area_left,
        height: noted.work_area_bottom - noted.work_area_top,
      }
    : usualScreen
  const { left, top, width, height } = centred(firstWindow, screen)
  const placement = { left, top, right: left + width, bottom: top + height, maximized: false }
  return { ...settings, browser: { ...browser, app_window_placement: { [placementName]: placement } } }
}
