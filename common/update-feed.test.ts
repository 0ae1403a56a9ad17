import { expect, test } from 'vitest'
import { isNewerVersion, updateFeedFolder } from './update-feed'

test('versions follow the precedence of semantic versioning', () => {
  const ascending = [
    '1.8.0',
    '1.9.0-alpha',
    '1.9.0-alpha.1',
    '1.9.0-alpha.beta',
    '1.9.0-beta.2',
    '1.9.0-beta.11',
    '1.9.0',
    '1.9.9',
    '1.10.0',
  ]
  for (const [i, a] of ascending.entries())
    for (const [j, b] of ascending.entries()) expect(isNewerVersion(a, b), `${a} > ${b}`).toBe(i > j)
  expect(isNewerVersion('1.9.0+build.2', '1.9.0+build.1')).toBe(false)
})

test('each system and processor has its own folder on the update server', () => {
  const systems = ['linux', 'win32', 'darwin'].map(platform => updateFeedFolder(platform, 'arm64'))
  expect(systems).toEqual(['linux-arm64', 'win-arm64', 'mac-arm64'])
})
