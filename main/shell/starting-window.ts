import { statSync } from 'node:fs'
import logo from '../../common/logo.svg?raw'
import { APP_NAME } from '../../common/settings'
import type { Application, Off } from '../../runtime/types'
import { getDatabasePath } from '../base/user-data'

export const MAIN_WINDOW_SIZE = { width: 1440, height: 900 }
/** What shows while the application starts. The color is the light theme's page background. */
export const EMPTY_MAIN_WINDOW = { ...MAIN_WINDOW_SIZE, background: 'rgb(237, 241, 241)' }

const LARGE_DATABASE_BYTES = 100 * 1024 * 1024

const html = `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<title>${APP_NAME}</title>
<link rel="icon" href="data:image/svg+xml,${encodeURIComponent(logo)}">
<style>
  :root { color-scheme: light dark; --ground: light-dark(#edf1f1, #11181d); --text: light-dark(#42525c, #b4c0c6) }
  body { margin: 0; height: 100vh; display: grid; place-content: center; justify-items: center; gap: 16px;
    background: var(--ground); color: var(--text); font: 14px/22px system-ui, sans-serif }
  svg { width: 56px }
  progress { width: 160px; height: 4px; accent-color: #0057ff }
</style>
<body>${logo}<span>正在检查并打开数据…</span><progress></progress></body>
</html>`

export const isDatabaseLarge = (userDataPath: string) =>
  (statSync(getDatabasePath(userDataPath), { throwIfNoEntry: false })?.size ?? 0) >= LARGE_DATABASE_BYTES

/** Checking a large database takes seconds. Shows a small progress window until the returned function is called. */
export function showStartingWhileSlow({ windows, userDataPath }: Application): Off {
  if (!isDatabaseLarge(userDataPath)) return () => {}
  const opening = windows.open({ width: 360, height: 240, title: APP_NAME, content: { kind: 'page', html } })
  return () => void opening.then(window => window.destroy())
}
