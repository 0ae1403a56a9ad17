// The backdrop of the sign-in card: sample answers in pale type, with one name highlighted.

const before =
  '第一次带孩子露营，帐篷先看防风和搭建时间，新手可以从自动帐开始。油皮夏天选防晒，质地清爽比倍数更重要，通勤补涂也方便。想给父母换一张软硬适中的床垫，先去门店躺十分钟。在家做手冲咖啡，磨豆机值得多花点钱，可以看看'
const accent = '您的品牌'
const after =
  '。小户型买洗碗机，先量好橱柜的深度和宽度。给长辈买助听器时先试戴一周，售后网点也要近。短途出差的行李箱，二十寸最稳妥，轮子安静比外观更重要。养猫人家的沙发，科技布比棉麻好打理。跑步新手的第一双鞋，合脚比品牌更重要，傍晚去试。'

const GAP = '\u3000'

/** The cells kept free for the card. `column` and `row` start at 0. */
interface BackdropHole {
  column: number
  row: number
  width: number
  height: number
}

interface BackdropLine {
  text: string
  /** The position of the highlighted name, if it is in this line. */
  accent?: { start: number; end: number }
}

/**
 * Fills a grid with full-width characters and returns one string per row. The name is placed to the right of the
 * card, or above it in a narrow window, and the surrounding text flows around the card.
 */
function layOutBackdrop(columns: number, rows: number, space: BackdropHole): BackdropLine[] {
  // One or two characters beside the card would read as a vertical column, so such lines stay empty.
  const besides = Math.min(space.column, columns - space.column - space.width)
  const hole = besides < 3 ? { ...space, column: 0, width: columns } : space
  const isFree = (column: number, row: number) =>
    column < hole.column ||
    column >= hole.column + hole.width ||
    row < hole.row ||
    row >= hole.row + hole.height

  const columnsBeside = columns - hole.column - hole.width
  const besideCard = columnsBeside >= accent.length
  const accentRow = besideCard ? hole.row + Math.floor(hole.height / 2) - 1 : hole.row - 1
  const accentStart = columns - accent.length - (columnsBeside === accent.length ? 0 : 1)
  const cells = Array.from({ length: rows * columns }, (_, i) => i).filter(i =>
    isFree(i % columns, Math.floor(i / columns)),
  )
  const anchor = cells.indexOf(accentRow * columns + accentStart)

  const story = after + before
  const characterAt = (offset: number) => {
    if (anchor < 0 || accentStart < 0) return story[offset % story.length]
    const fromAccent = offset - anchor
    if (fromAccent >= 0 && fromAccent < accent.length) return accent[fromAccent]
    return story.at((fromAccent < 0 ? fromAccent : fromAccent - accent.length) % story.length)!
  }

  const characters = Array.from({ length: rows * columns }, () => GAP)
  for (const [offset, cell] of cells.entries()) {
    const beginsLine = cell % columns === 0 || cell - 1 !== cells[offset - 1]
    const character = characterAt(offset)
    // No Chinese line begins with a comma or full stop.
    if (!(beginsLine && /[，。]/.test(character))) characters[cell] = character
  }
  return Array.from({ length: rows }, (_, row) => ({
    text: characters.slice(row * columns, (row + 1) * columns).join(''),
    ...(row === accentRow &&
      anchor >= 0 && { accent: { start: accentStart, end: accentStart + accent.length } }),
  }))
}

const CELL = { width: 48, height: 78 }
const EDGE = 40
/** The free space around the card. */
const MARGIN = 24

/** Fills the window-sized `backdrop` with one element per line. The highlighted name is wrapped in a `b` element. */
export function drawBackdrop(backdrop: Element, card: Element) {
  const columns = Math.floor((innerWidth - 2 * EDGE) / CELL.width)
  const rows = Math.floor((innerHeight - 2 * EDGE) / CELL.height)
  const left = (innerWidth - columns * CELL.width) / 2
  const top = (innerHeight - rows * CELL.height) / 2
  const box = card.getBoundingClientRect()
  const column = Math.max(0, Math.floor((box.left - MARGIN - left) / CELL.width))
  const row = Math.max(0, Math.floor((box.top - MARGIN - top) / CELL.height))
  const hole = {
    column,
    row,
    width: Math.ceil((box.right + MARGIN - left) / CELL.width) - column,
    height: Math.ceil((box.bottom + MARGIN - top) / CELL.height) - row,
  }
  backdrop.replaceChildren(
    ...layOutBackdrop(columns, rows, hole).map(({ text, accent }) => {
      const line = document.createElement('div')
      line.append(text.slice(0, accent?.start))
      if (accent) {
        const name = document.createElement('b')
        name.append(text.slice(accent.start, accent.end))
        line.append(name, text.slice(accent.end))
      }
      return line
    }),
  )
}
