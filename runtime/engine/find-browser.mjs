// This file is plain JavaScript because the setup script imports it before anything is built.
import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const commands = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
]

const macPrograms = ['Google Chrome', 'Chromium', 'Microsoft Edge'].map(name =>
  join('Applications', `${name}.app`, 'Contents', 'MacOS', name),
)

const windowsPrograms = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Chromium\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
]

const isProgram = file => {
  try {
    accessSync(file, constants.X_OK)
    return statSync(file).isFile()
  } catch {
    return false
  }
}

const places = {
  linux: env =>
    commands.flatMap(name => [...(env.PATH ?? '').split(delimiter), '/snap/bin'].map(f => join(f, name))),
  darwin: env => macPrograms.flatMap(program => [join('/', program), join(env.HOME ?? '/', program)]),
  win32: env =>
    windowsPrograms.flatMap(program =>
      [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA]
        .filter(Boolean)
        .map(f => join(f, program)),
    ),
}

export function findBrowser(env = process.env, platform = process.platform) {
  const named = env.VELMORA_BROWSER
  if (named) return isProgram(named) ? named : undefined
  return (places[platform] ?? places.linux)(env).find(isProgram)
}
