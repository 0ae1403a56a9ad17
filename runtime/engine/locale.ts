import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/**
 * Returns the environment variables that let the engine read file names that are not ASCII. On Linux it decodes them
 * by the locale, and falls back to ASCII if the locale is not set or not installed.
 */
export async function localeVariables(env = process.env): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux' || !(await fallsBackToAscii(env))) return {}
  // LC_ALL would also change the language of the engine's texts and fonts, so the user's language is named again.
  const language = env.LC_ALL || env.LC_MESSAGES || env.LANG
  return { LC_ALL: 'C.UTF-8', LANGUAGE: env.LANGUAGE || language, FC_LANG: env.FC_LANG || language }
}

/** `locale` prints a warning if any category names a missing locale, in which case none of them applies. */
const fallsBackToAscii = (env: NodeJS.ProcessEnv) =>
  promisify(execFile)('locale', ['charmap'], { env }).then(
    ({ stdout, stderr }) => stderr !== '' || stdout.startsWith('ANSI_X3.4'),
    () => false,
  )
