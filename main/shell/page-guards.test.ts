import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { contentPolicy, paymentOrigins } from './content-policy'
import { allowedOrigins, isAllowed } from './navigation-guard'
import { servePages } from './own-pages'

beforeEach(() => void vi.stubEnv('VELMORA_SERVICE_URL', 'https://service.test/base'))
afterEach(() => void vi.unstubAllEnvs())

test.each([
  ['https://app.velmora.localhost/index.html', true, true],
  ['https://service.test/account', true, false],
  ['https://service.test.evil.test/', false, false],
  ['http://service.test/', false, false],
  ['http://localhost:1420/', false, true],
  ['http://localhost:1421/', false, false],
  ['file:///etc/passwd', false, false],
  ['blob:https://app.velmora.localhost/1', false, false],
  ['no address', false, false],
])('the window may go to %s: packaged %s, in development %s', (url, packaged, development) => {
  expect([isAllowed(url, allowedOrigins(false)), isAllowed(url, allowedOrigins(true))]).toEqual([
    packaged,
    development,
  ])
})

test('the window loads from its own folder, the service and the font and payment sites; only in development may it use eval', () => {
  vi.stubEnv('VELMORA_FONT_STYLE_ORIGIN', 'https://styles.test')
  vi.stubEnv('VELMORA_FONT_FILE_ORIGIN', 'https://fonts.test')
  const payment = paymentOrigins()
  expect(payment).toHaveLength(3)
  const packaged = [
    "default-src 'self'",
    "script-src 'self'",
    "style-src 'self' 'unsafe-inline' https://styles.test",
    "img-src 'self' data: https: blob:",
    "connect-src 'self' blob: https://service.test",
    "font-src 'self' https://fonts.test",
    "media-src 'self' blob:",
    "worker-src 'self' blob:",
    `frame-src 'self' ${payment.join(' ')}`,
  ]
  expect(contentPolicy(false).split('; ')).toEqual(packaged)
  const development = packaged.with(1, "script-src 'self' 'unsafe-eval' 'unsafe-inline'")
  expect(contentPolicy(true).split('; ')).toEqual(development)
})

test('pages are served from their folder and from nowhere else', async () => {
  const root = mkdtempSync(join(tmpdir(), 'pages-'))
  mkdirSync(join(root, 'dist'))
  writeFileSync(join(root, 'dist/index.html'), '<p>')
  writeFileSync(join(root, 'secret.txt'), '')
  const serve = servePages(join(root, 'dist'), () => 'policy')
  expect(await serve('/index.html')).toEqual({
    body: Buffer.from('<p>'),
    type: 'text/html; charset=utf-8',
    headers: { 'Content-Security-Policy': 'policy' },
  })
  expect([await serve('/../secret.txt'), await serve('/missing.js'), await serve('/')]).toEqual([
    undefined,
    undefined,
    undefined,
  ])
  rmSync(root, { recursive: true })
})
