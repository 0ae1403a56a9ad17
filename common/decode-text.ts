import { isUtf8 } from 'node:buffer'

const SAMPLE_BYTES = 10_000

/**
 * Decodes a text file. Older Chinese programs save text as GBK, a subset of GB18030, or as UTF-16 with a byte order
 * mark. The mark of a UTF-8 file is kept, so that saving the text gives the same bytes.
 */
export function decodeText(bytes: Buffer) {
  if (isUtf8(bytes)) return bytes.toString()
  const encoding = { fffe: 'utf-16le', feff: 'utf-16be' }[bytes.toString('hex', 0, 2)]
  if (!encoding && isDamagedUtf8(bytes)) return bytes.toString()
  return new TextDecoder(encoding ?? 'gb18030').decode(bytes)
}

/**
 * A text that was cut off in the middle of a character must not become garbage as a whole. GB18030 accepts nearly all
 * such bytes, but as UTF-8, nearly every character of a GBK text is an error.
 */
function isDamagedUtf8(bytes: Buffer) {
  const start = bytes.findIndex(byte => byte > 0x7f)
  const sample = bytes.toString('utf8', start, start + SAMPLE_BYTES)
  const count = (pattern: RegExp) => sample.match(pattern)?.length ?? 0
  return count(/[\u0800-\ufffc]/g) > count(/\ufffd/g)
}
