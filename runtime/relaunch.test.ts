import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { build } from 'vite'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'

const dir = mkdtempSync(join(tmpdir(), 'relaunch-'))
beforeAll(async () => {
  await build({
    configFile: false,
    logLevel: 'warn',
    build: {
      ssr: join(import.meta.dirname, 'relaunch.ts'),
      outDir: dir,
      emptyOutDir: false,
      target: 'node20',
      rollupOptions: { output: { entryFileNames: 'relaunch.mjs' } },
    },
  })
})
afterAll(() => rmSync(dir, { recursive: true }))

/** Writes a program that logs its name and arguments and then runs `call`. */
function writeProgram(folder: string, name: string, call: string) {
  mkdirSync(folder, { recursive: true })
  writeFileSync(
    join(folder, 'main.mjs'),
    `import { appendFileSync } from 'node:fs'
     import { hasReplacementFailed, relaunchAfterExit } from '${pathToFileURL(join(dir, 'relaunch.mjs'))}'
     const [, , notes, ...rest] = process.argv
     appendFileSync(notes, ['${name}', process.env.ADDED, ...rest, hasReplacementFailed].join(' ') + '\\n')
     process.env.ADDED = 'by start-up'
     ${call}`,
  )
}

test.each([
  { what: 'the same program', replacement: false, next: 'old' },
  { what: 'the replacement', replacement: true, next: 'new' },
  // The folder for the old version would need a name of more than 255 characters.
  { what: 'the old version if it cannot be moved', replacement: true, name: 'a'.repeat(250), next: 'old' },
])(
  'starts $what after the exit, with the original environment and arguments',
  async ({ what, replacement, name = 'app', next }) => {
    const root = join(dir, what)
    const [app, staged, notes] = [name, 'staged', 'notes'].map(file => join(root, file))
    const isRefused = replacement && next === 'old'
    const call = `if (rest.length === 2) relaunchAfterExit(...${JSON.stringify(replacement ? [app, staged] : [app])})`
    writeProgram(app, 'old', call)
    if (replacement) writeProgram(staged, 'new', '')
    // The user may keep the application and its data in one folder, for example on a memory stick.
    const data = join(app, 'data')
    mkdirSync(data)
    writeFileSync(join(data, 'velmora.db'), 'brands')

    const link = 'velmora://auth/callback?code=1'
    spawn(process.execPath, [join(app, 'main.mjs'), notes, '--flag', link], { stdio: 'inherit' })
    const lines = () => (existsSync(notes) ? readFileSync(notes, 'utf8').split('\n') : [])
    await vi.waitFor(() => expect(lines()).toHaveLength(3), 30_000)
    expect(lines()).toEqual([`old  --flag ${link} false`, `${next}  --flag ${isRefused}`, ''])
    expect(readFileSync(join(data, 'velmora.db'), 'utf8')).toBe('brands')
    expect(readdirSync(root).sort()).toEqual([name, 'notes', ...(isRefused ? ['staged'] : [])])
  },
)
