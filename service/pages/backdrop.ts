// Runs in the sign-in pages: pale words around the card, in whole characters at any window size.
import { layOutBackdrop } from '../../common/sign-in-backdrop'

const CELL = { width: 48, height: 78 }
const MARGIN = 24

const backdrop = document.querySelector<HTMLElement>('.backdrop')!
const card = document.querySelector('.card')!

function draw() {
  const columns = Math.floor((innerWidth - 2 * MARGIN) / CELL.width)
  const rows = Math.floor((innerHeight - 2 * MARGIN) / CELL.height)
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

addEventListener('resize', draw)
draw()
