import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { startOptions, startVariables } from '../runtime/start-variables.mjs'
import {
  buildIfChanged,
  giveUp,
  installBrowser,
  installChineseFonts,
  installFileDialogs,
  isInstalled,
  preparePackages,
  root,
} from './setup.mjs'
import { startVirtualDisplay } from './virtual-display.mjs'

/** Installs and builds what is missing. Returns the environment in which the application finds a display. */
export async function prepareLaunch() {
  const needsDisplay = process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY
  if (needsDisplay && !isInstalled('Xvfb'))
    giveUp(
      'There is no display. Start in a desktop session, or install a virtual display (package "xvfb") first.',
    )

  await preparePackages()
  await installBrowser()
  await installChineseFonts()
  await installFileDialogs()
  await buildIfChanged()

  const env = { ...process.env, ...startVariables }
  if (needsDisplay) {
    env.DISPLAY = (await startVirtualDisplay()).display
    console.log(`There is no screen: the window opens on the virtual display ${env.DISPLAY}`)
  }
  return env
}

/** Starts the built application with this script's arguments. */
export const launch = env =>
  spawn(
    process.execPath,
    [...startOptions, '--enable-source-maps', join(root, 'out/main/start.js'), ...process.argv.slice(2)],
    {
      stdio: 'inherit',
      env,
    },
  )
