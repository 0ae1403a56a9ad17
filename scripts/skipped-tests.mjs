// Finds the test files that cannot run on this system by what their source uses, so that no list has to be kept.
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, sep } from 'node:path'
import { root, sourceFolders } from './setup.mjs'

const needs = [
  {
    reason: 'they need a virtual X display or the process list of Linux',
    runsOn: ['linux'],
    pattern: /support\/(use-)?desktop'|\/proc\/\$\{|'pgrep'/,
  },
  {
    reason: 'they need POSIX file modes, symbolic links, sockets or process lists',
    runsOn: ['linux', 'darwin'],
    pattern: /\.mode & 0o|symlinkSync\((?!.*'junction')|instance\.sock|'ps'/,
  },
]

/** Returns groups of files, each with the reason why they are skipped. */
export function skippedTests(platform = process.platform) {
  const unmet = needs.filter(({ runsOn }) => !runsOn.includes(platform))
  if (!unmet.length) return []
  const tests = [...sourceFolders, 'e2e']
    .filter(folder => existsSync(join(root, folder)))
    .flatMap(folder => readdirSync(join(root, folder), { recursive: true }).map(name => join(folder, name)))
    .filter(file => /\.test\.tsx?$/.test(file))
  return unmet.map(({ reason, pattern }) => ({
    reason,
    files: tests
      .filter(file => pattern.test(readFileSync(join(root, file), 'utf8')))
      .map(file => file.replaceAll(sep, '/')),
  }))
}
