import { AI_PLATFORMS } from '../../common/ai-platforms'

const names = new Map<string, string>([
  ['openai', 'OpenAI'],
  ['gemini', 'Gemini'],
  ['claude', 'Claude'],
  ...AI_PLATFORMS.map(({ code, name }) => [code, name] as const),
])

/** A platform without a known name goes by its code. */
export const getPlatformName = (code: string) => names.get(code) ?? code
