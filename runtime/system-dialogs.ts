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

const zenityFilters = (filters: FileFilter[]) =>
  filters.map(filter => `--file-filter=${filter.name} | ${patterns(filter, ' ')}`)
const kdialogFilters = (filters: FileFilter[]) =>
  filters.map(filter => `${filter.name} (${patterns(filter, ' ')})`).join('\n')

// The scripts read the proposal from arguments or the environment, so that a file name can never become code.
const APPLE_SAVE_SCRIPT = `on run argv
  POSIX path of (choose file name with prompt "${SAVE_TITLE}" default name (item 2 of argv) default location (POSIX file (item 1 of argv)))
end run`
const POWERSHELL_SAVE_SCRIPT = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
  Add-Type -AssemblyName System.Windows.Forms
  $dialog = New-Object System.Windows.Forms.SaveFileDialog
  $dialog.InitialDirectory = $env:SAVE_FOLDER
  $dialog.FileName = $env:SAVE_NAME
  $dialog.Filter = $env:SAVE_FILTER
  $top = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
  if ($dialog.ShowDialog($top) -eq 'OK') { $dialog.FileName }`

type Chooser = Command & { env?: Record<string, string> }

const saveChoosers: Partial<Record<NodeJS.Platform, (proposal: Proposal) => Chooser[]>> = {
  darwin: ({ folder, name }) => [{ program: 'osascript', args: ['-e', APPLE_SAVE_SCRIPT, folder, name] }],
  win32: ({ folder, name, filters }) => [
    {
      program: 'powershell',
      args: ['-NoProfile', '-STA', '-Command', POWERSHELL_SAVE_SCRIPT],
      env: {
        SAVE_FOLDER: folder,
        SAVE_NAME: name,
        SAVE_FILTER: filters.map(filter => `${filter.name}|${patterns(filter, ';')}`).join('|'),
      },
    },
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
  win32: [
    {
      program: 'powershell',
      args: [
        '-NoProfile',
        '-STA',
        '-Command',
        `[Console]::OutputEncoding = [Text.Encoding]::UTF8
        Add-Type -AssemblyName System.Windows.Forms
        $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
        $dialog.Description = '${FOLDER_TITLE}'
        $top = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
        if ($dialog.ShowDialog($top) -eq 'OK') { $dialog.SelectedPath }`,
      ],
    },
  ],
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

/** The engine's own dialog would empty an existing file. */
export function chooseSavePath(parent: AppWindow, name: string, filters: FileFilter[] = []) {
  const downloads = join(homedir(), 'Downloads')
  const proposal = { folder: existsSync(downloads) ? downloads : homedir(), name, filters }
  return runChooser(parent, saveChoosers[process.platform]?.(proposal))
}

/** The engine has no dialog for folders. */
export async function chooseFolder(parent: AppWindow) {
  const path = await runChooser(parent, folderChoosers[process.platform])
  return path ? path.replace(/([^:])[/\\]$/, '$1') : path
}

/** On Linux without a desktop portal, the engine's own dialog takes Enter and a double click for "cancel". */
export async function chooseFiles(parent: AppWindow, many: boolean, filters: FileFilter[]) {
  if (process.platform !== 'linux') return undefined
  const lines = await runChooser(parent, linuxOpenChoosers(many, filters))
  // A file name may contain a line break; its second half is no absolute path.
  return lines === undefined ? undefined : (lines ?? '').split('\n').filter(line => isAbsolute(line))
}

/** A dialog can take a second to appear, during which the user may click again. */
const windowsWithDialog = new WeakSet<AppWindow>()

/**
 * Runs the first program that works. Returns null if the user cancels or the window has a dialog already, and undefined
 * if none works.
 */
async function runChooser(parent: AppWindow, choosers: Chooser[] = []) {
  if (windowsWithDialog.has(parent)) return null
  windowsWithDialog.add(parent)
  // The dialog is another program's window, so it would outlive its parent.
  const dialog = new AbortController()
  const close = () => dialog.abort()
  const stopListening = parent.on('closed', close)
  process.once('exit', close)
  try {
    for (const chooser of choosers)
      try {
        return (await run(chooser, { ...process.env, ...chooser.env }, dialog.signal)) || null
      } catch (error) {
        // Exit code 1 means that the user cancelled. After any other failure the next program gets its turn.
        if (dialog.signal.aborted || (error as { exitCode?: number }).exitCode === 1) return null
      }
    return undefined
  } finally {
    windowsWithDialog.delete(parent)
    stopListening()
    process.off('exit', close)
  }
}
