import { escapeHtml } from '../../common/escape-html'
import logo from '../../common/logo.svg?raw'
import { APP_NAME } from '../../common/settings'
import type { Application, AppWindow } from '../../runtime/types'
import toolbarScript from './in-app-browser-toolbar.ts?page-script'

/** Opens a URL in a window with a toolbar. It shares the sign-ins of the embedded browser. */
export function openInAppBrowser(
  application: Application,
  url: string,
  title = APP_NAME,
): Promise<AppWindow> {
  return application.windows.open({
    width: 1024,
    height: 768,
    title,
    content: { kind: 'page', html: BROWSER_NAV_HTML.replace('{{URL}}', () => escapeHtml(url)) },
  })
}

const icon = (path: string) =>
  `<svg width="20" height="20" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2"
    stroke-linecap="round" stroke-linejoin="round"><path d="${path}"/></svg>`

const BROWSER_NAV_HTML = `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<link rel="icon" href="data:image/svg+xml,${encodeURIComponent(logo)}">
<style>
  :root { color-scheme: light dark }
  body { height: 100vh; margin: 0; display: grid; grid-template-rows: 40px 1fr;
    background: light-dark(#fff, #1b242a); color: light-dark(#15202b, #e8eef0); font: 14px/22px system-ui, sans-serif }
  #toolbar { display: flex; align-items: center; gap: 4px; padding: 0 8px;
    border-bottom: 1px solid light-dark(#dde4e5, #33414a); app-region: drag }
  #toolbar > * { app-region: no-drag }
  button { display: grid; padding: 5px; border: 0; border-radius: 8px; background: none; color: inherit }
  button:hover { background: light-dark(#e9eeee, #2a363e) }
  button:disabled { opacity: .35; background: none }
  input { flex: 1; min-width: 0; height: 28px; box-sizing: border-box; margin: 0 4px; padding: 0 10px;
    border: 1px solid light-dark(#dde4e5, #33414a); border-radius: 8px; background: light-dark(#f5f7f7, #11181d);
    color: inherit; font: inherit }
  :focus-visible { outline: 2px solid #0057ff; outline-offset: -1px }
  web-view { min-height: 0 }
</style>
<div id="toolbar">
  <button id="back-btn" title="后退">${icon('m15 18-6-6 6-6')}</button>
  <button id="forward-btn" title="前进">${icon('m9 18 6-6-6-6')}</button>
  <button id="reload-btn" title="刷新">${icon('M20 12a8 8 0 1 1-2.34-5.66L20 8.7M20 4v4.7h-4.7')}</button>
  <input id="url-input" aria-label="网址" spellcheck="false">
  <button id="close-btn" title="关闭">${icon('M18 6 6 18M6 6l12 12')}</button>
</div>
<web-view id="content" aria-label="网页" aria-description="按 F6 键从网页回到网址栏" src="{{URL}}"></web-view>
<script>${toolbarScript}</script>`
