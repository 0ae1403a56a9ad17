import { AppError } from '../../../common/app-error'

/** The document has no usable text and would need the remote parse service. */
export class NeedsRemoteParseError extends AppError {
  override readonly name = 'NeedsRemoteParseError'

  constructor(
    readonly filePath: string,
    readonly parseType: string,
    readonly pageCount: number,
    message = `PDF requires remote '${parseType}' parsing`,
  ) {
    super('parse_failed', message, { filePath, reason: message, parseType, pageCount })
  }
}

/** Chinese text goes on without a space before and after an address or a file name. */
const NO_NAME = '\\s\\u3000-\\u303f\\uff01-\\uff0f\\uff1a-\\uff1f'

/** What scanning and printing tools stamp on every page, in the order of removal. */
const STAMPS = [
  /(?:fi\s*le|https?)\s*:\/\/\/[!-~]*/gi,
  /https?:\/\/[!-~]*/gi,
  new RegExp(`(?<![^${NO_NAME}])[^${NO_NAME}]*\\.(?:png|jpe?g|gif|webp|svg|pdf|bmp)[!-~]*`, 'gi'),
  /[([]\d+\s*[×x*]\s*\d+[)\]]/gi,
  /\d{4}[-/.\s]\d{1,2}[-/.\s]\d{1,2}/g,
  /\d{1,2}:\d{2}(?::\d{2})?/g,
  /\bpage\s*\d+\s*of\s*\d+/gi,
  /\bpage\s*\d+/gi,
  /\b\d+\s*\/\s*\d+\b/g,
  /\s/g,
]

/** Returns the text that counts when deciding whether a PDF is a scan. */
export const cleanPdfTextForScannerDetection = (text: string) =>
  STAMPS.reduce((rest, stamp) => rest.replace(stamp, ''), text)

const LARGEST_GARBLED_SHARE = 1 / 10

/** Text whose font does not tell its characters is a mixture of wrong letters and of characters that no text has. */
export const isGarbled = (text: string) =>
  (text.match(/(?!\s)[\p{C}\ufffd]/gu)?.length ?? 0) > LARGEST_GARBLED_SHARE * text.length

/** Unicode does not normalize these. Each is followed by the usual character that it looks like. */
const LOOKALIKES = new Map(
  '\u2012– \u2015— \u301c～ ⺠民 ⻄西 ⻅见 ⻆角 ⻉贝 ⻋车 ⻓长 ⻔门 ⻘青 ⻙韦 ⻚页 ⻛风 ⻜飞 ⻝食 ⻢马 ⻣骨 ⻤鬼 ⻥鱼 ⻦鸟 ⻧卤 ⻨麦 ⻩黄 ⻬齐 ⻮齿 ⻰龙 ⻳龟 ⼾户 ︐， ︓： ︔； ︕！ ︖？ ︵（ ︶） ﹁‘ ﹂’ ﹃“ ﹄”'
    .split(' ')
    .map(([lookalike, character]) => [lookalike, character]),
)

/**
 * Fonts use one glyph for characters that look the same, such as a radical and a word, and many PDF writers then record
 * the rarer one. Vertical text has punctuation of its own, and Arabic letters have a form for each place in a word. No search would find such words.
 */
export const replaceLookalikes = (text: string) =>
  text.replace(
    /[\u2012\u2015\u301c\u2e80-\u2fd5\ufe10-\ufe19\ufe35-\ufe44\ufb1d-\ufdfb\ufe70-\ufefc]/g,
    found => LOOKALIKES.get(found) ?? found.normalize('NFKC'),
  )

/** Symbol fonts keep their characters where Unicode has none. These are the usual list markers and check boxes. */
const SYMBOLS = new Map(
  '\uf0b7• \uf095• \uf0a7▪ \uf06c● \uf06e■ \uf075◆ \uf076❖ \uf0d8➢ \uf0fc✓ \uf0fb✗ \uf0fe☑ \uf06f□ \uf0a8□'
    .split(' ')
    .map(([symbol, character]) => [symbol, character]),
)

export const replaceSymbols = (text: string) =>
  text.replace(/[\uf06c-\uf0fe]/g, symbol => SYMBOLS.get(symbol) ?? symbol)

/** A line that begins with one of these is a list item. */
export const startsListItem = (line: string) => [...SYMBOLS.values()].includes(line[0])
