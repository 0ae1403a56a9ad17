import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { run } from './system-command'

interface SchemeHandler {
  scheme: string
  /** The internal name, which is also the window class. */
  name: string
  displayName: string
  /** The program and its arguments. The opened link is appended. */
  command: string[]
  icon: string
  /** A permanent folder of the application. */
  folder: string
}

/** Registers the application for the scheme's links. Each link starts it with the link as the last argument. */
export function registerScheme(handler: SchemeHandler): Promise<void> {
  if (process.platform === 'darwin') return registerOnMac(handler)
  if (process.platform === 'win32') return registerOnWindows(handler)
  return registerOnDesktop(handler)
}

const PLAIN_ARGUMENT = /^[\w@+=:,./\u0080-\uffff-]+$/

export function desktopEntry({ scheme, name, displayName, command, icon }: SchemeHandler): string {
  const quoted = command.map(part => {
    const text = part.replaceAll('%', '%%')
    return PLAIN_ARGUMENT.test(part) ? text : `"${text.replace(/["`$\\]/g, '\\$&')}"`
  })
  return [
    '[Desktop Entry]',
    'Type=Application',
    `Name=${displayName}`,
    // Backslashes are escaped once for the command line and once more for the file format.
    `Exec=${quoted.join(' ').replaceAll('\\', '\\\\')} %u`,
    `Icon=${icon}`,
    `StartupWMClass=${name}`,
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n')
}

async function registerOnDesktop(handler: SchemeHandler) {
  const applications = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications')
  const file = `${handler.name.toLowerCase()}.desktop`
  await mkdir(applications, { recursive: true })
  const entry = desktopEntry({ ...handler, command: await toPlainCommand(handler, applications) })
  const before = await readFile(join(applications, file), 'utf8').catch(() => '')
  if (before !== entry) {
    await writeFile(join(applications, file), entry)
    await run({ program: 'update-desktop-database', args: [applications] }).catch(() => {})
  }
  const mimeType = `x-scheme-handler/${handler.scheme}`
  const current = await run({ program: 'xdg-mime', args: ['query', 'default', mimeType] })
  if (current !== file) await run({ program: 'xdg-mime', args: ['default', file, mimeType] })
}

/**
 * Where there is no desktop environment, xdg-open splits a command at every space and treats quotes as part of the
 * name. A command that needs quotes therefore goes into a script.
 */
export async function toPlainCommand({ name, command }: SchemeHandler, folder: string): Promise<string[]> {
  if (command.every(part => PLAIN_ARGUMENT.test(part))) return command
  const script = join(folder, `${name.toLowerCase()}.sh`)
  await writeFile(script, `#!/bin/sh\nexec ${quoteForShell(command)} "$@"\n`, { mode: 0o755 })
  return [script]
}

const quoteForShell = (command: string[]) =>
  command.map(part => `'${part.replaceAll("'", `'\\''`)}'`).join(' ')

/**
 * Returns a script that starts a program with the opened link. Windows opens a console window for every Node.js that it
 * starts itself, but not for the script's host. The script is plain ASCII, because the host does not read UTF-8.
 */
export function hiddenStartScript([program, ...args]: string[]) {
  const literal = (text: string) =>
    JSON.stringify(text).replace(/[^\0-\x7f]/g, c => `\\u${c.charCodeAt(0).toString(16).padStart(4, '0')}`)
  const start = args.map(arg => `"${arg}" `).join('')
  return `new ActiveXObject("Shell.Application")
  .ShellExecute(${literal(program)}, ${literal(`${start}"`)} + WScript.Arguments(0) + '"', "", "open", 0)\n`
}

async function registerOnWindows({ scheme, displayName, command, folder }: SchemeHandler) {
  const script = join(folder, 'open-link.js')
  await writeFile(script, hiddenStartScript(command))
  const host = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'wscript.exe')
  const key = `HKCU\\Software\\Classes\\${scheme}`
  const values = [
    [key, '/ve', '/d', `URL:${displayName}`],
    [key, '/v', 'URL Protocol', '/d', ''],
    // The engine is named because editors often take over the extension "js".
    [`${key}\\shell\\open\\command`, '/ve', '/d', `"${host}" //B //E:JScript "${script}" "%1"`],
  ]
  for (const value of values) await run({ program: 'reg', args: ['add', ...value, '/f'] })
}

const launchServices =
  '/System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister'

/** On macOS only a bundle can handle a scheme, so this creates a small one that forwards the link. */
async function registerOnMac({ scheme, displayName, command, folder }: SchemeHandler) {
  const bundle = join(folder, `${displayName}.app`)
  const script = [
    'on open location link',
    `do shell script ${JSON.stringify(quoteForShell(command))} & " " & quoted form of link & " > /dev/null 2>&1 &"`,
    'end open location',
  ]
  await run({ program: 'osacompile', args: ['-o', bundle, ...script.flatMap(line => ['-e', line])] })
  const entries = [
    'Add :CFBundleURLTypes array',
    'Add :CFBundleURLTypes:0 dict',
    `Add :CFBundleURLTypes:0:CFBundleURLName string ${displayName}`,
    'Add :CFBundleURLTypes:0:CFBundleURLSchemes array',
    `Add :CFBundleURLTypes:0:CFBundleURLSchemes:0 string ${scheme}`,
  ]
  const plist = join(bundle, 'Contents', 'Info.plist')
  await run({ program: '/usr/libexec/PlistBuddy', args: [...entries.flatMap(e => ['-c', e]), plist] })
  await run({ program: launchServices, args: ['-f', bundle] })
}
