import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { expect, test, vi } from 'vitest'
import { loadEnvFiles, resolveUserDataPath } from './environment'

test('".env" only sets missing variables, and each later file overrides the earlier ones', () => {
  const root = mkdtempSync(join(tmpdir(), 'env-'))
  const files = {
    '.env': 'IN_REAL=first\nONLY_FIRST=first\nLAST=first',
    '.env.local': 'OVERRIDDEN=local\nLAST=local',
    '.env.production.local': 'LAST=last',
    '.env.development': 'IN_REAL=other mode',
  }
  for (const [name, text] of Object.entries(files)) writeFileSync(join(root, name), text)
  for (const name of ['ONLY_FIRST', 'LAST']) vi.stubEnv(name, undefined)
  for (const name of ['IN_REAL', 'OVERRIDDEN']) vi.stubEnv(name, 'real')

  loadEnvFiles(root, 'production')
  const { IN_REAL, ONLY_FIRST, OVERRIDDEN, LAST } = process.env
  expect({ IN_REAL, ONLY_FIRST, OVERRIDDEN, LAST }).toEqual({
    IN_REAL: 'real',
    ONLY_FIRST: 'first',
    OVERRIDDEN: 'local',
    LAST: 'last',
  })
  vi.unstubAllEnvs()
  rmSync(root, { recursive: true })
})

test.each([
  [{ VELMORA_USER_DATA_DIR: '/data', VELMORA_INSTANCE_NAME: 'Two' }, true, resolve('/data')],
  [{ VELMORA_USER_DATA_DIR: 'data' }, true, join(process.cwd(), 'data')],
  [{ VELMORA_USER_DATA_DIR: '', VELMORA_INSTANCE_NAME: 'Two' }, true, join('/config', 'Two')],
  [{ VELMORA_USER_DATA_DIR: '/data' }, true, resolve('/linked'), ['start.js', '--user-data-dir=/linked']],
  [{}, false, join('/config', 'VelMora Dev')],
  [{}, true, '/config/VelMora'],
])('%j, packaged %s: %s', (env, isPackaged, path, argv: string[] = []) => {
  expect(resolveUserDataPath({ defaultUserDataPath: '/config/VelMora', isPackaged }, env, argv)).toBe(path)
})
