import logo from '../../common/logo.svg?raw'
import { APP_NAME } from '../../common/settings'
import type { Application, Off } from '../../runtime/types'

const PATIENCE_MS = 700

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

/**
 * Says in a small window that the application is starting, when that takes longer than people wait without a sign.
 * The result ends it.
 */
export function showStartingWhileSlow(application: Application): Off {
  const timer = setTimeout(async () => {
    const window = await application.windows.open({
      width: 360,
      height: 240,
      title: APP_NAME,
      content: { kind: 'page', html },
    })
    if (isOver) window.destroy()
    else close = () => window.destroy()
  }, PATIENCE_MS)
  let isOver = false
  let close: Off = () => {}
  return () => {
    isOver = true
    clearTimeout(timer)
    close()
  }
}
