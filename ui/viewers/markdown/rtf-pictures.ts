/** What precedes the data of a picture. The copies for old programs have other formats. */
const HEADER = /\\(png|jpeg|emf)blip(?:\\[a-z]+-?\d*|\s|\{[^{}]*\})*/g
/** Browsers limit the number of arguments. */
const BYTES_PER_CALL = 8192

/** Returns the pictures of an RTF text as data URLs. Those that browsers cannot show are undefined. */
export const readRtfPictures = (rtf: string) =>
  [...rtf.matchAll(HEADER)].map(({ 0: header, 1: type, index }) => {
    const start = index + header.length
    return type === 'emf' ? undefined : toDataUrl(type, rtf.slice(start, rtf.indexOf('}', start)))
  })

function toDataUrl(type: string, hexLines: string) {
  const digits = hexLines.replace(/\s+/g, '')
  const bytes = new Uint8Array(digits.length / 2)
  for (let index = 0; index < bytes.length; index++)
    bytes[index] = Number.parseInt(digits.slice(2 * index, 2 * index + 2), 16)
  let binary = ''
  for (let start = 0; start < bytes.length; start += BYTES_PER_CALL)
    binary += String.fromCharCode(...bytes.subarray(start, start + BYTES_PER_CALL))
  return `data:image/${type};base64,${btoa(binary)}`
}
