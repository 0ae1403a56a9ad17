import { type BackendProtocolV2, createFilesystemMiddleware } from 'deepagents'

/**
 * Replaces the library's middleware of the same name, which moves every long tool result into a text file. It
 * counts an image's Base64 as text, so the model would never see a screenshot of more than 60 KB.
 */
export function createFileToolsMiddleware(backend: BackendProtocolV2) {
  const middleware = createFilesystemMiddleware({ backend })
  const moveLongResult = middleware.wrapToolCall!
  middleware.wrapToolCall = (request, handler) =>
    request.toolCall.name === 'browser_screenshot' ? handler(request) : moveLongResult(request, handler)
  return middleware
}
