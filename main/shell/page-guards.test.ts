import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { contentPolicy } from './content-policy'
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

test('only pages of the development server may use eval; the service is allowed by its origin', () => {
  expect(contentPolicy(false)).toMatch(
    /^default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline' https:/,
  )
  expect(contentPolicy(false)).toContain("connect-src 'self' blob: https://service.test; ")
  expect(contentPolicy(true)).toContain("script-src 'self' 'unsafe-eval' 'unsafe-inline'; ")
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
