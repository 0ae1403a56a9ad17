// Runs the checks and then the unit and end-to-end tests, installing what they need first. `npm test NAME` runs only
// the test files whose path contains NAME.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import {
  buildIfChanged,
  giveUp,
  installBrowser,
  installChineseFonts,
  installPackages,
  installVirtualDisplay,
  root,
} from './setup.mjs'
import { skippedTests } from './skipped-tests.mjs'
import { startVirtualDisplay } from './virtual-display.mjs'

installPackages()
installBrowser()
installChineseFonts()

const env = { ...process.env }
if (process.platform === 'linux') {
  // A virtual display is used even if there is a real one, where the test windows would steal the focus.
  if (!installVirtualDisplay())
    giveUp('The tests need a virtual display: install "xvfb", "openbox" and "xdotool".')
  env.DISPLAY = (await startVirtualDisplay()).display
  delete env.WAYLAND_DISPLAY
}

const run = (...args) => spawnSync(process.execPath, args, { cwd: root, stdio: 'inherit', env }).status ?? 1
const checked = run(join(root, 'scripts/check.mjs'))
await buildIfChanged()
const tested = run(join(root, 'node_modules/vitest/vitest.mjs'), 'run', ...process.argv.slice(2))
for (const { reason, files } of skippedTests())
  console.warn(`Skipped ${files.length} test files because ${reason}:\n  ${files.join('\n  ')}`)
process.exit(checked || tested)
