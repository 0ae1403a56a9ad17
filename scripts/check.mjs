// Types, lint and format, import lines; all at once, each with its own output. `--fix` repairs what it can.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { root } from './page-scripts.mjs'

const bin = name => join(root, 'node_modules/.bin', name)
const run = (command, args) =>
  new Promise(done =>
    spawn(command, args, { cwd: root, stdio: 'inherit' }).on('exit', code => done(code ?? 1)),
  )

const fix = process.argv.includes('--fix') ? ['--write', '--unsafe'] : []
const codes = await Promise.all([
  run(bin('tsc'), ['--pretty']),
  run(bin('biome'), ['check', '--error-on-warnings', ...fix]),
  run(process.execPath, [join(root, 'scripts/check-imports.mjs')]),
])
process.exit(Math.max(...codes))
