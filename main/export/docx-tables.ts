import { TEXT_WIDTH } from './docx-page'

/** A table without tables inside it. */
const TABLE = /<w:tbl>(?:(?!<w:tbl>).)*?<\/w:tbl>/gs
const GRID = /<w:tblGrid>.*?<\/w:tblGrid>/s
const MISPLACED_GRID = /(?<=<\/w:tr>\s*)<w:tblGrid>.*?<\/w:tblGrid>/gs

/** These lengths are in twips. The font has 11 points. */
const FONT_SIZE = 220
const CELL_MARGIN = 100
/** Borders never get thinner than a pixel, so they take more room where a page is shown smaller. */
const BORDERS = 40

/** What should stay on one line: a Latin word, a price or a few Chinese characters. Very long words may break. */
const WORD = /[!-~¥]{1,15}|[^!-~¥\s]{1,3}/gu

/**
 * The converter makes all columns equally wide, so that prices break in the middle of the number. It also describes them
 * a second time below the header, which is invalid.
 */
export const fitColumns = (xml: string) =>
  xml.replace(MISPLACED_GRID, '').replace(TABLE, table => {
    const columnCount = table.split('<w:gridCol ').length - 1
    const rows = table
      .split('<w:tr>')
      .map(row => row.split('<w:tc>').slice(1).map(textOf))
      .filter(cells => cells.length === columnCount)
    const columns = Array.from({ length: columnCount }, (_, i) => measure(rows.map(cells => cells[i])))
    const grid = shareWidth(columns).map(width => `<w:gridCol w:w="${width}"/>`)
    return table
      .replace(GRID, `<w:tblGrid>${grid.join('')}</w:tblGrid>`)
      .replace(/(?<=<w:(?:left|right) w:type="dxa" w:w=")\d+/g, `${CELL_MARGIN}`)
  })

const textOf = (cell: string) => [...cell.matchAll(/<w:t\b[^>]*>([^<]*)/g)].map(([, text]) => text).join('')

interface Column {
  /** The width of the longest word. */
  least: number
  /** The width of the longest text. */
  most: number
}

const measure = (texts: string[]): Column => ({
  least: widest(texts.flatMap(text => text.match(WORD) ?? [])),
  most: widest(texts),
})

const widest = (texts: string[]) =>
  2 * CELL_MARGIN + BORDERS + FONT_SIZE * texts.reduce((width, text) => Math.max(width, widthOf(text)), 0)

/** In units of the font size. */
const widthOf = (text: string) =>
  [...text].reduce((sum, character) => sum + (/[.,]/.test(character) ? 0.25 : character > '¥' ? 1 : 0.55), 0)

/**
 * Columns get more than their least width by the square root of what they lack. This keeps short names whole beside long
 * texts, which would otherwise take nearly all the room.
 */
function shareWidth(columns: Column[]) {
  const least = columns.reduce((sum, column) => sum + column.least, 0)
  const shares = columns.map(column => Math.sqrt(column.most - column.least + 1))
  const allShares = shares.reduce((sum, share) => sum + share, 0)
  const rest = TEXT_WIDTH - least
  return columns.map((column, i) =>
    Math.round(
      rest > 0 ? column.least + (rest * shares[i]) / allShares : (column.least * TEXT_WIDTH) / least,
    ),
  )
}
