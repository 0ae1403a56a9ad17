import { expect, test } from 'vitest'
import { desktopEntry } from './scheme'

test('escapes spaces and special characters in a desktop entry', () => {
  const entry = desktopEntry({
    scheme: 'trial',
    name: 'Trial',
    displayName: '试验',
    command: ['/usr/bin/node', '/home/a b/$x 100%/start.js'],
    icon: '',
    folder: '',
  })
  expect(entry).toContain(String.raw`Exec=/usr/bin/node "/home/a b/\\$x 100%%/start.js" %u`)
  expect(entry).toContain('MimeType=x-scheme-handler/trial;')
})
