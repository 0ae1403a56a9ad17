import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { hideClientCertificates } from './client-certificates'

test.runIf(process.platform === 'linux').each(['.pki/nssdb', '.local/share/pki/nssdb'])(
  'the engine gets the fonts and the certificates of %s, but no keys or card readers',
  async database => {
    const home = mkdtempSync(join(tmpdir(), 'velmora-home-'))
    onTestFinished(() => {
      vi.unstubAllEnvs()
      rmSync(home, { recursive: true })
    })
    vi.stubEnv('HOME', home)
    vi.stubEnv('XDG_DATA_HOME', undefined)
    for (const folder of [database, '.fonts']) mkdirSync(join(home, folder), { recursive: true })
    for (const name of ['cert9.db', 'key4.db', 'pkcs11.txt']) writeFileSync(join(home, database, name), name)
    writeFileSync(join(home, '.fonts/song.ttf'), '')

    // The second start replaces the folder, and must not delete through its links.
    await hideClientCertificates(join(home, 'engine'))
    const { HOME = '', XDG_DATA_HOME } = await hideClientCertificates(join(home, 'engine'))

    expect(readdirSync(join(HOME, '.pki/nssdb'))).toEqual(['cert9.db'])
    expect(readFileSync(join(HOME, '.pki/nssdb/cert9.db'), 'utf8')).toBe('cert9.db')
    expect(readdirSync(join(HOME, '.fonts'))).toEqual(['song.ttf'])
    expect(XDG_DATA_HOME).toBe(join(home, '.local/share'))
  },
)
