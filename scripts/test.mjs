// Runs the checks and then the unit and end-to-end tests, installing what they need first. `npm test NAME` runs only
// the test files whose path contains NAME.
import { spawnSync } from 'node:child_process'
import {
  buildIfChanged,
  giveUp,
  installBrowser,
  installChineseFonts,
  installVirtualDisplay,
  preparePackages,
  root,
} from './setup.mjs'
import { skippedTests } from './skipped-tests.mjs'
import { startVirtualDisplay } from './virtual-display.mjs'

await preparePackages()
await installBrowser()
await installChineseFonts()

const { env } = process
if (process.platform === 'linux') {
  // A virtual display is used even if there is a real one, where the test windows would steal the focus.
  if (!(await installVirtualDisplay()))
    giveUp('The tests need a virtual display: install "xvfb", "openbox" and "xdotool".')
  env.DISPLAY = (await startVirtualDisplay()).display
  delete env.WAYLAND_DISPLAY
}

process.chdir(root)
const isChecked = spawnSync(process.execPath, ['scripts/check.mjs'], { stdio: 'inherit' }).status === 0
await buildIfChanged()
const { runTests } = await import('./run-tests.mjs') // It needs the packages installed above.
const selected = process.argv.slice(2)
const hasPassed = await runTests(selected, selected.length ? 0 : 2)
const skipped = skippedTests()
if (skipped.length)
  console.warn(
    `Skipped ${skipped.length} test files, which need an X display or the process list of Linux:\n  ${skipped.join('\n  ')}`,
  )
process.exit(isChecked && hasPassed ? 0 : 1)
