import { spawn } from 'node:child_process'

export interface Command {
  program: string
  args: string[]
  /** Passes the arguments to a Windows program without quoting them. */
  windowsVerbatimArguments?: boolean
}

interface Surroundings {
  env?: NodeJS.ProcessEnv
  signal?: AbortSignal
  /** The program's input, which is empty, ends when this resolves. */
  inputEnds?: Promise<unknown>
}

/** Runs a system program and returns its output. Rejects if the program is missing or fails. */
export function run(
  { program, args, ...options }: Command,
  { inputEnds, ...surroundings }: Surroundings = {},
): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      stdio: [inputEnds ? 'pipe' : 'ignore', 'pipe', 'pipe'],
      windowsHide: true,
      ...surroundings,
      ...options,
    })
    const endInput = () => void child.stdin?.end()
    inputEnds?.then(endInput, endInput)
    let output = ''
    let complaint = ''
    child.stdout!.setEncoding('utf8').on('data', chunk => (output += chunk))
    child.stderr!.on('data', chunk => (complaint += chunk))
    child.on('error', reject)
    child.on('close', code => {
      if (code === 0) resolve(output.trim())
      else
        reject(
          Object.assign(new Error(`${program} failed (${code}) ${complaint.trim()}`.trim()), {
            exitCode: code,
          }),
        )
    })
  })
}
