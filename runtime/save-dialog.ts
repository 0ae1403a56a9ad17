import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { type Command, run } from './system-command'
import type { AppWindow, FileFilter } from './types'

const TITLE = '另存为'

interface Proposal {
  folder: string
  name: string
  filters: FileFilter[]
}

const patterns = ({ extensions }: FileFilter, separator: string) =>
  extensions.map(extension => (extension === '*' ? '*' : `*.${extension}`)).join(separator)

// The scripts read the proposal from arguments or the environment, so that a file name can never become code.
const APPLE_SCRIPT = `on run argv
  POSIX path of (choose file name with prompt "${TITLE}" default name (item 2 of argv) default location (POSIX file (item 1 of argv)))
end run`
const POWERSHELL_SCRIPT = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
  Add-Type -AssemblyName System.Windows.Forms
  $dialog = New-Object System.Windows.Forms.SaveFileDialog
  $dialog.InitialDirectory = $env:SAVE_FOLDER
  $dialog.FileName = $env:SAVE_NAME
  $dialog.Filter = $env:SAVE_FILTER
  $top = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
  if ($dialog.ShowDialog($top) -eq 'OK') { $dialog.FileName }`

type Chooser = Command & { env?: Record<string, string> }

const choosers: Partial<Record<NodeJS.Platform, (proposal: Proposal) => Chooser[]>> = {
  darwin: ({ folder, name }) => [{ program: 'osascript', args: ['-e', APPLE_SCRIPT, folder, name] }],
  win32: ({ folder, name, filters }) => [
    {
      program: 'powershell',
      args: ['-NoProfile', '-STA', '-Command', POWERSHELL_SCRIPT],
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
        ...['--file-selection', '--save', '--confirm-overwrite', '--modal', `--title=${TITLE}`],
        `--filename=${join(folder, name)}`,
        ...filters.map(filter => `--file-filter=${filter.name} | ${patterns(filter, ' ')}`),
      ],
    },
    {
      program: 'kdialog',
      args: [
        ...['--title', TITLE, '--getsavefilename', join(folder, name)],
        filters.map(filter => `${filter.name} (${patterns(filter, ' ')})`).join('\n'),
      ],
    },
  ],
}

/**
 * Asks where to save with the system's own dialog, which leaves an existing file untouched. Returns null when the
 * user cancels, and undefined when the system has no such dialog.
 */
export async function chooseSavePath(parent: AppWindow, name: string, filters: FileFilter[] = []) {
  const downloads = join(homedir(), 'Downloads')
  const proposal = { folder: existsSync(downloads) ? downloads : homedir(), name, filters }

  // The dialog is another program's window, so it would outlive its parent.
  const dialog = new AbortController()
  const close = () => dialog.abort()
  const stopListening = parent.on('closed', close)
  process.once('exit', close)
  try {
    for (const chooser of choosers[process.platform]?.(proposal) ?? [])
      try {
        return (await run(chooser, { ...process.env, ...chooser.env }, dialog.signal)) || null
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return null
      }
    return undefined
  } finally {
    stopListening()
    process.off('exit', close)
  }
}
