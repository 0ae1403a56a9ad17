import { createHash } from 'node:crypto'

const CHUNK_SIZE = 2000
const BREAKS = '。！？\n'

/** Cuts a text into chunks of about `size` UTF-16 units, after a sentence or a line where one ends nearby. */
export function splitIntoChunks(text: string, size = CHUNK_SIZE): string[] {
  const chunks: string[] = []
  for (let start = 0; start < text.length; ) {
    const end = chunkEnd(text, start, size)
    chunks.push(text.slice(start, end))
    start = end
  }
  return chunks
}

function chunkEnd(text: string, start: number, size: number) {
  const end = start + size
  if (end >= text.length) return text.length
  for (let position = end; position > start + size / 2; position--)
    if (BREAKS.includes(text[position])) return position + 1
  // Half of a surrogate pair cannot be stored as UTF-8.
  return text.codePointAt(end - 1)! > 0xffff ? end - 1 : end
}

export const computeContentHash = (text: string) => createHash('sha256').update(text).digest('hex')
