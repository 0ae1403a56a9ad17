/**
 * Holds chunks back until they complete a line. The MCP transport copies its whole buffer for every chunk that it
 * receives, which takes quadratic time for a message of many megabytes.
 */
export async function* wholeLines(chunks: AsyncIterable<Buffer>) {
  let pending: Buffer[] = []
  for await (const chunk of chunks) {
    const end = chunk.lastIndexOf('\n') + 1
    if (end) {
      yield Buffer.concat([...pending, chunk.subarray(0, end)])
      pending = []
    }
    pending.push(chunk.subarray(end))
  }
}
