import { ToolMessage } from '@langchain/core/messages'
import { type BackendProtocolV2, createFilesystemMiddleware } from 'deepagents'

/** The library's file tools report a failure only in their text, so the conversation would show it as a success. */
const FAILURE_TEXTS: Record<string, RegExp | undefined> = {
  write_file: /^(?!Successfully)/,
  edit_file: /^(?!Successfully)/,
  read_file: /^Error/,
  ls: /^Error/,
}

/**
 * Replaces the library's middleware of the same name, which moves every long tool result into a text file. It
 * counts an image's Base64 as text, so the model would never see a screenshot of more than 60 KB.
 */
export function createFileToolsMiddleware(backend: BackendProtocolV2) {
  const middleware = createFilesystemMiddleware({ backend })
  const moveLongResult = middleware.wrapToolCall!
  middleware.wrapToolCall = async (request, handler) => {
    const { name } = request.toolCall
    if (name === 'browser_screenshot') return handler(request)
    const result = await moveLongResult(request, handler)
    if (ToolMessage.isInstance(result) && FAILURE_TEXTS[name]?.test(result.text)) result.status = 'error'
    return result
  }
  return middleware
}
