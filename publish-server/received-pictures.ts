import { createHash, randomUUID } from 'node:crypto'

const START = Buffer.from(';base64,')
const LINE_END = 10
/** Shorter data stays in the message. */
const MIN_LENGTH = 64 * 1024
const MARK = /picture-[\da-f-]{36}-[\da-f]{64}/g

const isBase64 = Uint8Array.from({ length: 256 }, (_, code) =>
  /[\w+/=-]/.test(String.fromCharCode(code)) ? 1 : 0,
)

/** The Base64 of the pictures by their marks. */
const pictures = new Map<string, Buffer[]>()

/**
 * Replaces each picture's Base64 with a short mark while a message arrives. Reading it as part of a text of many
 * megabytes would take several times as long and as much memory.
 */
export async function* takeOutPictures(chunks: AsyncIterable<Buffer>) {
  let messageId = randomUUID()
  let picture: Buffer[] | undefined
  let heldBack = Buffer.alloc(0)
  for await (const chunk of chunks) {
    let rest = Buffer.concat([heldBack, chunk])
    heldBack = Buffer.alloc(0)
    while (rest.length) {
      if (picture) {
        const end = endOfBase64(rest)
        picture.push(rest.subarray(0, end))
        rest = rest.subarray(end)
        if (!rest.length) break
        yield store(picture, messageId)
        picture = undefined
      } else {
        const start = rest.indexOf(START)
        // The beginning of the next picture may be cut between two chunks, but not at the end of a message.
        const held = rest.at(-1) === LINE_END ? 0 : START.length - 1
        const end = start < 0 ? Math.max(0, rest.length - held) : start + START.length
        const text = rest.subarray(0, end)
        yield text
        if (text.includes(LINE_END)) messageId = randomUUID()
        if (start < 0) {
          heldBack = rest.subarray(end)
          break
        }
        picture = []
        rest = rest.subarray(end)
      }
    }
  }
}

function endOfBase64(bytes: Buffer) {
  let end = 0
  while (end < bytes.length && isBase64[bytes[end]]) end++
  return end
}

/** Returns what stands for the Base64 in the message. Equal pictures get one mark, so that they are uploaded once. */
function store(base64: Buffer[], messageId: string) {
  const length = base64.reduce((sum, piece) => sum + piece.length, 0)
  if (length < MIN_LENGTH) return Buffer.concat(base64)
  const digest = createHash('sha256')
  for (const piece of base64) digest.update(piece)
  const mark = `picture-${messageId}-${digest.digest('hex')}`
  pictures.set(mark, base64)
  return Buffer.from(mark)
}

/** Puts the Base64 back in the places of its marks. */
export const putPicturesBack = (text: string) =>
  text.replace(MARK, mark => {
    const base64 = pictures.get(mark)
    return base64 ? Buffer.concat(base64).toString('latin1') : mark
  })

export function forgetPictures(texts: string[]) {
  for (const text of texts) for (const [mark] of text.matchAll(MARK)) pictures.delete(mark)
}
