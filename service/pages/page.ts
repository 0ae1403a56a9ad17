import type { OutgoingHttpHeaders } from 'node:http'
import logo from '../../common/logo.svg?raw'
import type { Reply, Routes, ServiceError } from '../http/call'
import { type Html, html } from './html'
import style from './style.css?raw'

/** Pages may load resources from, and submit forms to, this service only. They cannot be framed. */
const CONTENT_POLICY = {
  'default-src': "'none'",
  'script-src': "'self'",
  'style-src': "'self'",
  'img-src': "'self' data:",
  'connect-src': "'self'",
  'form-action': "'self'",
  'frame-ancestors': "'none'",
  'base-uri': "'none'",
}

export interface Page {
  title: string
  icon?: string
  body: Html
  /** Additional markup for the head, such as a style sheet or script. */
  head?: Html
  status?: number
  /** Replaces directives of the content policy. */
  policy?: Partial<typeof CONTENT_POLICY>
  headers?: OutgoingHttpHeaders
}

export function page({ title, icon = '/logo.svg', body, head, status = 200, policy, headers }: Page): Reply {
  const document = html`<!doctype html>
<html lang="zh-CN">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${title}</title>
<link rel="icon" href="${icon}">
<link rel="stylesheet" href="/style.css">
${head}
</head>
<body>
${body}
</body>
</html>
`
  return {
    status,
    headers: {
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': Object.entries({ ...CONTENT_POLICY, ...policy })
        .map(directive => directive.join(' '))
        .join('; '),
      // With this policy the browser sends our origin with form posts, which the origin check needs.
      'Referrer-Policy': 'same-origin',
      'Cache-Control': 'no-store',
      ...headers,
    },
    body: document.text,
  }
}

export const redirect = (location: string, headers: OutgoingHttpHeaders = {}): Reply => ({
  status: 303,
  headers: { Location: location, 'Cache-Control': 'no-store', ...headers },
  body: '',
})

/** Returns a handler that serves a bundled file. */
export const asset = (type: string, body: string) => (): Reply => ({
  status: 200,
  headers: { 'Content-Type': `${type}; charset=utf-8`, 'Cache-Control': 'no-cache' },
  body,
})

export const sharedAssets: Routes = {
  'GET /style.css': asset('text/css', style),
  'GET /logo.svg': asset('image/svg+xml', logo),
}

export const logoImage = html`<img class="logo" src="/logo.svg" alt="Sorvent">`

export const errorPage = ({ status, message }: ServiceError) =>
  page({
    title: status === 404 ? '没有找到页面' : '页面无法打开',
    status,
    body: html`<main class="centred"><div class="card">
      ${logoImage}
      <h1>${status === 404 ? '没有找到页面' : '页面无法打开'}</h1>
      <p class="secondary">${message}</p>
      <div class="stack"><a class="button wide" href="/">返回首页</a></div>
    </div></main>`,
  })
