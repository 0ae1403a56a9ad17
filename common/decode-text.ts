import { isUtf8 } from 'node:buffer'

const countErrors = (text: string) => text.split('\ufffd').length

/**
 * Decodes a text file. Older Chinese programs save text as GBK, a subset of GB18030, or as UTF-16 with a byte order
 * mark. The mark of a UTF-8 file is kept, so that saving the text gives the same bytes.
 */
export function decodeText(bytes: Buffer) {
  if (isUtf8(bytes)) return bytes.toString()
  const encoding = { fffe: 'utf-16le', feff: 'utf-16be' }[bytes.toString('hex', 0, 2)]
  const text = new TextDecoder(encoding ?? 'gb18030').decode(bytes)
  // Decoding GBK as UTF-8 takes seconds, because nearly every character is an error.
  if (!text.includes('\ufffd')) return text
  // A few damaged bytes must not turn a whole UTF-8 text into garbage.
  const asUtf8 = bytes.toString()
  return countErrors(asUtf8) < countErrors(text) ? asUtf8 : text
}
