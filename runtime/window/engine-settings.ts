import { centred, type Size } from './window-frame'

const settings = {
  download: { prompt_for_download: true },
  // The switch against this feature no longer keeps its offer off our pages.
  translate: { enabled: false },
  // The note that a download is done would hang from a toolbar that isn't there.
  download_bubble: { partial_view_enabled: false },
}

const usualScreen = { left: 0, top: 0, width: 1440, height: 900 }

/**
 * What the engine's settings file must say before the start. A window that opens with the engine takes its place from
 * there: the middle of the screen, whose size the engine noted when it last closed a window.
 */
export const windowEngineSettings = (startPage: string, firstWindow?: Size) => (before: any) => {
  // The system's own title bar, without the browser's menu in it.
  const browser = { custom_chrome_frame: false }
  if (!firstWindow) return { ...settings, browser }
  const placementName = `_text/html,${startPage}`
  const placements = before.browser?.app_window_placement ?? {}
  // The name changes with the start page's color.
  const noted = [placements[placementName], ...Object.values<any>(placements)].find(
    entry => entry?.work_area_right,
  )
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
