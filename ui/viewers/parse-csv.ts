function parseLine(line: string) {
  const cells = ['']
  // Every second part lies between quotes.
  line.split('"').forEach((part, index) => {
    const [continued, ...next] = index % 2 ? [part] : part.split(',')
    cells[cells.length - 1] += continued
    cells.push(...next)
  })
  return cells.map(cell => cell.trim())
}

/** Returns one row for each line that is not blank. Quotes protect commas and are dropped. */
export const parseCsv = (text: string) =>
  text
    .split(/\r?\n/)
    .map(parseLine)
    .filter(cells => cells.length > 1 || cells[0])
