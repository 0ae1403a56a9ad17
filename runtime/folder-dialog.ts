import { homedir } from 'node:os'
import { type Command, run } from './system-command'

const title = '选择文件夹'

const choosers: Partial<Record<NodeJS.Platform, Command[]>> = {
  darwin: [{ program: 'osascript', args: ['-e', `POSIX path of (choose folder with prompt "${title}")`] }],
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
        $dialog.Description = '${title}'
        $top = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
        if ($dialog.ShowDialog($top) -eq 'OK') { $dialog.SelectedPath }`,
      ],
    },
  ],
  linux: [
    { program: 'zenity', args: ['--file-selection', '--directory', '--modal', `--title=${title}`] },
    { program: 'kdialog', args: ['--title', title, '--getexistingdirectory', homedir()] },
  ],
}

/** The engine has no dialog for folders. Answers undefined where the system has no program for it either. */
export async function chooseFolder(): Promise<string | null | undefined> {
  for (const chooser of choosers[process.platform] ?? [])
    try {
      return (await run(chooser)).replace(/(.)[/\\]$/, '$1') || null
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return null // cancelled
    }
  return undefined
}
