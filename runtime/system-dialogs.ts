// File dialogs of the system's own programs, for the cases in which the engine's are missing or do harm.
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { type Command, run } from './system-command'
import type { AppWindow, FileFilter } from './types'

const SAVE_TITLE = '另存为'
const OPEN_TITLE = '选择文件'
const FOLDER_TITLE = '选择文件夹'

interface Proposal {
  folder: string
  name: string
  filters: FileFilter[]
}

const patterns = ({ extensions }: FileFilter, separator: string) =>
  extensions.map(extension => (extension === '*' ? '*' : `*.${extension}`)).join(separator)

/** Zenity distinguishes upper and lower case, but scanners and cameras write names such as "SCAN.PDF". */
const inAnyCase = (pattern: string) =>
  pattern.replace(/[a-z]/g, letter => `[${letter}${letter.toUpperCase()}]`)
const zenityFilters = (filters: FileFilter[]) =>
  filters.map(filter => `--file-filter=${filter.name} | ${inAnyCase(patterns(filter, ' '))}`)
const kdialogFilters = (filters: FileFilter[]) =>
  filters.map(filter => `${filter.name} (${patterns(filter, ' ')})`).join('\n')

// The scripts read the proposal from arguments or the environment, so that a file name can never become code.
const APPLE_SAVE_SCRIPT = `on run argv
  POSIX path of (choose file name with prompt "${SAVE_TITLE}" default name (item 2 of argv) default location (POSIX file (item 1 of argv)))
end run`

type Chooser = Command & {
  env?: Record<string, string>
  /** The program opens its dialog when its input ends. It reports a cancellation by no output, not by an exit code. */
  waitsForInput?: true
}

/**
 * PowerShell takes about a second to start, so it starts early. Its dialogs would be blurred on a scaled display, and
 * could open behind the browser's window if they did not belong to it.
 */
const powershell = (dialog: string, chosen: string, env?: Record<string, string>): Chooser => ({
  program: 'powershell',
  args: [
    ...['-NoProfile', '-STA', '-Command'],
    `$ErrorActionPreference = 'Stop'
    [Console]::OutputEncoding = [Text.Encoding]::UTF8
    Add-Type -AssemblyName System.Windows.Forms
    Add-Type -ReferencedAssemblies System.Windows.Forms -TypeDefinition '
      public class BrowserWindow : System.Windows.Forms.IWin32Window {
        public System.IntPtr Handle { get; set; }
        [System.Runtime.InteropServices.DllImport("user32.dll")] public static extern bool SetProcessDPIAware();
      }'
    $null = [BrowserWindow]::SetProcessDPIAware()
    $dialog = New-Object System.Windows.Forms.${dialog}
    $null = [Console]::In.ReadToEnd()
    $owner = New-Object BrowserWindow -Property @{ Handle = (Get-Process -Id $env:BROWSER_ID).MainWindowHandle }
    if ($dialog.ShowDialog($owner) -eq 'OK') { $dialog.${chosen} }`,
  ],
  env,
  waitsForInput: true,
})
const SAVE_PROPERTIES =
  '@{ InitialDirectory = $env:SAVE_FOLDER; FileName = $env:SAVE_NAME; Filter = $env:SAVE_FILTER }'

const saveChoosers: Partial<Record<NodeJS.Platform, (proposal: Proposal) => Chooser[]>> = {
  darwin: ({ folder, name }) => [{ program: 'osascript', args: ['-e', APPLE_SAVE_SCRIPT, folder, name] }],
  win32: ({ folder, name, filters }) => [
    powershell(`SaveFileDialog -Property ${SAVE_PROPERTIES}`, 'FileName', {
      SAVE_FOLDER: folder,
      SAVE_NAME: name,
      SAVE_FILTER: filters.map(filter => `${filter.name}|${patterns(filter, ';')}`).join('|'),
    }),
  ],
  linux: ({ folder, name, filters }) => [
    {
      program: 'zenity',
      args: [
        ...['--file-selection', '--save', '--confirm-overwrite', '--modal', `--title=${SAVE_TITLE}`],
        `--filename=${join(folder, name)}`,
        ...zenityFilters(filters),
      ],
    },
    {
      program: 'kdialog',
      args: [...['--title', SAVE_TITLE, '--getsavefilename', join(folder, name)], kdialogFilters(filters)],
    },
  ],
}

const folderChoosers: Partial<Record<NodeJS.Platform, Chooser[]>> = {
  darwin: [
    { program: 'osascript', args: ['-e', `POSIX path of (choose folder with prompt "${FOLDER_TITLE}")`] },
  ],
  win32: [powershell(`FolderBrowserDialog -Property @{ Description = '${FOLDER_TITLE}' }`, 'SelectedPath')],
  linux: [
    { program: 'zenity', args: ['--file-selection', '--directory', '--modal', `--title=${FOLDER_TITLE}`] },
    { program: 'kdialog', args: ['--title', FOLDER_TITLE, '--getexistingdirectory', homedir()] },
  ],
}

const linuxOpenChoosers = (many: boolean, filters: FileFilter[]): Chooser[] => [
  {
    program: 'zenity',
    args: [
      ...['--file-selection', '--modal', `--title=${OPEN_TITLE}`, ...zenityFilters(filters)],
      ...(many ? ['--multiple', '--separator=\n'] : []),
    ],
  },
  {
    program: 'kdialog',
    args: [
      ...['--title', OPEN_TITLE, '--getopenfilename', homedir(), kdialogFilters(filters)],
      ...(many ? ['--multiple', '--separate-output'] : []),
    ],
  },
]

const APPLE_MESSAGE_SCRIPT = `on run argv
  display dialog (item 2 of argv) with title (item 1 of argv) buttons {"好"} default button 1 with icon stop
end run`

const messengers: Partial<Record<NodeJS.Platform, (title: string, text: string) => Chooser[]>> = {
  darwin: (title, text) => [{ program: 'osascript', args: ['-e', APPLE_MESSAGE_SCRIPT, title, text] }],
  win32: (title, text) => [
    {
      program: 'powershell',
      args: [
        ...['-NoProfile', '-STA', '-Command'],
        `Add-Type -AssemblyName System.Windows.Forms
        [System.Windows.Forms.MessageBox]::Show($env:MESSAGE, $env:MESSAGE_TITLE, 'OK', 'Error')`,
      ],
      env: { MESSAGE: text, MESSAGE_TITLE: title },
    },
  ],
  linux: (title, text) => [
    { program: 'zenity', args: ['--error', '--no-markup', `--title=${title}`, `--text=${text}`] },
    { program: 'kdialog', args: ['--title', title, '--error', text] },
    { program: 'xmessage', args: ['-center', '-title', title, text] },
  ],
}

/** Tells of a failure without the browser, which draws all other messages. Returns false if no program could. */
export async function showSystemMessage(title: string, text: string): Promise<boolean> {
  for (const { env, ...command } of messengers[process.platform]?.(title, text) ?? [])
    try {
      await run(command, { env: { ...process.env, ...env } })
      return true
    } catch (error) {
      // The user closed the message without the button.
      if ((error as { exitCode?: number }).exitCode === 1) return true
    }
  return false
}

export interface Occasion {
  parent: AppWindow
  /** The process that draws the window. */
  browserId: number | undefined
  /** Resolves when the dialog may open. Rejects if it is not needed after all. */
  turn: Promise<unknown>
}

/** The engine's own dialog would empty an existing file. */
export function chooseSavePath(occasion: Occasion, name: string, filters: FileFilter[] = []) {
  const downloads = join(homedir(), 'Downloads')
  const proposal = { folder: existsSync(downloads) ? downloads : homedir(), name, filters }
  return runChooser(occasion, saveChoosers[process.platform]?.(proposal))
}

/** The engine has no dialog for folders. */
export async function chooseFolder(occasion: Occasion) {
  const path = await runChooser(occasion, folderChoosers[process.platform])
  return path ? path.replace(/([^:])[/\\]$/, '$1') : path
}

/** On Linux without a desktop portal, the engine's own dialog takes Enter and a double click for "cancel". */
export async function chooseFiles(occasion: Occasion, many: boolean, filters: FileFilter[]) {
  if (process.platform !== 'linux') return undefined
  const lines = await runChooser(occasion, linuxOpenChoosers(many, filters))
  // A file name may contain a line break; its second half is no absolute path.
  return lines === undefined ? undefined : (lines ?? '').split('\n').filter(line => isAbsolute(line))
}

/** Runs the first program that works. Returns null if the user cancels and undefined if none works. */
async function runChooser({ parent, browserId, turn }: Occasion, choosers: Chooser[] = []) {
  // The dialog is another program's window, so it would outlive its parent.
  const dialog = new AbortController()
  const { signal } = dialog
  const close = () => dialog.abort()
  const stopListening = parent.on('closed', close)
  process.once('exit', close)
  turn.catch(close)
  try {
    for (const { waitsForInput, env, ...command } of choosers)
      try {
        if (!waitsForInput) await turn
        const surroundings = { env: { ...process.env, BROWSER_ID: String(browserId), ...env }, signal }
        return (await run(command, { ...surroundings, inputEnds: waitsForInput && turn })) || null
      } catch (error) {
        const isCancelled = (error as { exitCode?: number }).exitCode === 1 && !waitsForInput
        // After any other failure the next program gets its turn.
        if (signal.aborted || isCancelled) return null
      }
    return undefined
  } finally {
    stopListening()
    process.off('exit', close)
  }
}
