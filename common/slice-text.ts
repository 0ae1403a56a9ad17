/**
 * Returns part of a text, like `slice`. Emojis and rare characters consist of two units, and a cut between them would
 * leave half a character, which many model servers refuse. Such a half is left out.
 */
export const sliceText = (text: string, start: number, end?: number) =>
  text.slice(start, end).replace(/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/g, '')
