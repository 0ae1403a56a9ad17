/** The entry script of the publishing server, below the application folder. */
export const MCP_SERVER_ENTRY = 'out/publish-server/velmora-entry.js'

export interface ToolResult {
  content?: readonly { text?: string }[]
}

export function extractText({ content = [] }: ToolResult): string {
  return content.map(({ text = '' }) => text).join('\n')
}

/** Returns the parsed result of a tool. A result that is not JSON is returned as plain text. */
export function extractJson(result: ToolResult): unknown {
  const text = extractText(result)
  if (!text) return null
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}
