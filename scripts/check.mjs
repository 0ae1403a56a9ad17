// Checks types, lint, formatting, imports and the agent's skill files in parallel. `--fix` repairs what it can.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { preparePackages, root } from './setup.mjs'

await preparePackages()

// The tools are started through Node, because the files in node_modules/.bin cannot be spawned on Windows.
const run = (script, args = []) =>
  new Promise(done =>
    spawn(process.execPath, [join(root, script), ...args], { cwd: root, stdio: 'inherit' }).on('exit', code =>
      done(code ?? 1),
    ),
  )

const fix = process.argv.includes('--fix') ? ['--write'] : []
const codes = await Promise.all([
  run('node_modules/typescript/bin/tsc', ['--pretty']),
  run('node_modules/@biomejs/biome/bin/biome', ['check', '--error-on-warnings', ...fix]),
  run('scripts/check-imports.mjs'),
  run('scripts/check-skills.mjs'),
])
process.exit(Math.max(...codes))
