import { AI_PLATFORMS } from './ai-platforms'
import { PRACTICE_PLATFORM } from './practice'

const names = new Map<string, string>([
  ...AI_PLATFORMS.map(({ code, name }) => [code, name] as const),
  [PRACTICE_PLATFORM, '练习平台'],
  ['openai', 'OpenAI'],
  ['gemini', 'Gemini'],
  ['claude', 'Claude'],
])

const codes = new Map<string, string>([
  ...Array.from(names, ([code, name]) => [name.toLowerCase(), code] as const),
  ...AI_PLATFORMS.flatMap(({ code, otherNames }) =>
    [code, ...otherNames].map(name => [name.toLowerCase(), code] as const),
  ),
])

/** Returns the code of the platform that is called this, in any letter case. Any other text is returned unchanged. */
export const getPlatformCode = (text: string) => codes.get(text.trim().toLowerCase()) ?? text

/** Returns the display name for a platform code. Any other text, such as a display name, is returned unchanged. */
export const getPlatformName = (code: string) => names.get(code) ?? code
