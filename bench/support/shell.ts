import { spawnSync } from 'node:child_process'

/** Returns how many milliseconds the `sqlite3` shell takes for these statements. They may modify the file. */
export function millisecondsInShell(file: string, sql: string) {
  const { stdout, stderr } = spawnSync('sqlite3', [file], {
    input: `.output /dev/null\n.timer on\n${sql}\n`,
    encoding: 'utf8',
    maxBuffer: 1 << 30,
  })
  if (stderr) throw new Error(`sqlite3: ${stderr.slice(0, 500)}`)
  return [...stdout.matchAll(/real ([\d.]+)/g)].reduce((sum, [, seconds]) => sum + Number(seconds) * 1000, 0)
}
