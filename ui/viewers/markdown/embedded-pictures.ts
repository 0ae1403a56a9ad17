const PICTURE = /data:image\/[\w.+-]+;base64,[\w+/=]+/g
const PLACEHOLDER = /data:image\/png;base64,embedded-picture-(\d+)-/g

/** Keeps a pasted picture's text, which has millions of characters, away from a conversion that takes minutes for it. */
export const bypassPictures = (convert: (text: string) => string) => (text: string) => {
  const pictures: string[] = []
  const short = text.replace(
    PICTURE,
    picture => `data:image/png;base64,embedded-picture-${pictures.push(picture) - 1}-`,
  )
  return convert(short).replace(PLACEHOLDER, (match, index) => pictures[index] ?? match)
}

/** A Unicode noncharacter, which neither real text nor the guards of bold text contain. */
const MARK = '\ufdd1'

/** The caret, a `wbr` element, may stand in front of the picture. */
const FIRST_PICTURE = /(?<=<(?!img|br|wbr)[a-z][^>]*>(?:<wbr>)?)<img/g

/** The editor's converter drops quotes, headings and emphasis without text, so a picture at their start gets a mark. */
export const keepLonePictures = (convert: (html: string) => string) => (html: string) =>
  convert(html.replace(FIRST_PICTURE, `${MARK}<img`)).replaceAll(MARK, '')

/** Tells whether the text would fit without its embedded pictures. */
export function isTooLongByPictures(markdown: string, maxLength: number) {
  return markdown.length > maxLength && markdown.replace(PICTURE, '').length <= maxLength
}
