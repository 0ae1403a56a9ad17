// Finds the test files that run only on Linux by what their source uses, so that no list has to be kept.
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, sep } from 'node:path'
import { root, sourceFolders } from './setup.mjs'

/** A virtual X display, or the process list. */
const linuxOnly = /support\/(use-)?desktop'|\/proc\/\$\{|'pgrep'/

export function skippedTests(platform = process.platform) {
  if (platform === 'linux') return []
  return [...sourceFolders, 'e2e']
    .filter(folder => existsSync(join(root, folder)))
    .flatMap(folder => readdirSync(join(root, folder), { recursive: true }).map(name => join(folder, name)))
    .filter(file => /\.test\.tsx?$/.test(file) && linuxOnly.test(readFileSync(join(root, file), 'utf8')))
    .map(file => file.replaceAll(sep, '/'))
}
