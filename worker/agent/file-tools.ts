import { ToolMessage } from '@langchain/core/messages'
import { type BackendProtocolV2, createFilesystemMiddleware } from 'deepagents'
import { FILE_TOOL_DESCRIPTIONS, FILE_TOOLS_PROMPT } from './library-texts'

/** The library's file tools report a failure only in their text, so the conversation would show it as a success. */
const FAILURE_TEXTS: Record<string, RegExp | undefined> = {
  write_file: /^(?!Successfully)/,
  edit_file: /^(?!Successfully)/,
  read_file: /^Error/,
  ls: /^Error/,
}

/** The library moves a longer tool result into a file and shows the model only its first lines. */
export const LONGEST_INLINE_RESULT = 80_000

/** The agent reads such a file line by line, so each entry of a JSON list needs a line of its own. */
function withLinePerEntry<Result>(result: Result): Result {
  if (!ToolMessage.isInstance(result) || typeof result.content !== 'string') return result
  if (result.content.length > LONGEST_INLINE_RESULT && /^[[{]/.test(result.content))
    result.content = result.content.replaceAll('},{', '},\n{')
  return result
}

/**
 * The library returns 100 lines unless the model asks for more. Without this hint, the model takes them for the whole
 * file and names, for example, the most expensive of the first 100 products.
 */
async function hintAtFurtherLines(result: unknown, path: unknown, backend: BackendProtocolV2) {
  if (!ToolMessage.isInstance(result) || typeof path !== 'string') return
  const [part] = [result.content].flat()
  const text = typeof part === 'string' ? part : part?.type === 'text' && String(part.text)
  const lastLine = text && /^ *(\d+)\t.*$/.exec(text.slice(text.lastIndexOf('\n') + 1))?.[1]
  if (!lastLine) return
  const next = await backend.read(path, Number(lastLine), 1)
  if (next.error || !next.content) return
  const hint = `（文件还没有完，这里到第 ${lastLine} 行。接着读：offset 设为 ${lastLine}，limit 设为 1000）`
  result.content = [{ type: 'text', text: `${text}\n${hint}` }]
}

/**
 * Replaces the library's middleware of the same name, which moves every long tool result into a text file. It
 * counts an image's Base64 as text, so the model would never see a screenshot of more than 60 KB.
 */
export function createFileToolsMiddleware(backend: BackendProtocolV2) {
  const middleware = createFilesystemMiddleware({
    backend,
    systemPrompt: FILE_TOOLS_PROMPT,
    customToolDescriptions: FILE_TOOL_DESCRIPTIONS,
  })
  const moveLongResult = middleware.wrapToolCall!
  middleware.wrapToolCall = async (request, handler) => {
    const { name, args } = request.toolCall
    if (name === 'browser_screenshot') return handler(request)
    const result = await moveLongResult(request, async call => withLinePerEntry(await handler(call)))
    if (ToolMessage.isInstance(result) && FAILURE_TEXTS[name]?.test(result.text)) result.status = 'error'
    else if (name === 'read_file') await hintAtFurtherLines(result, args.file_path ?? args.path, backend)
    return result
  }
  return middleware
}
