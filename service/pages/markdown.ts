import { escapeHtml } from '../../common/escape-html'

const marks: [RegExp, string][] = [
  [/\*\*(.+?)\*\*/g, '<strong>$1</strong>'],
  [/\[\^(\d+)\]/g, '<sup class="cite">$1</sup>'],
]
const inline = (text: string) =>
  marks.reduce((result, [mark, tag]) => result.replace(mark, tag), escapeHtml(text))

const listItem = /^\s*(?:-|(\d+)\.) (.*)$/

/**
 * Renders the Markdown that our own texts use: headings, paragraphs, lists, bold and numbered citations.
 * Incomplete text is rendered too, so it can be called while an answer is streamed.
 */
export function markdownToHtml(markdown: string): string {
  const blocks = markdown.trim().split(/\n{2,}/)
  return blocks.map(block => blockToHtml(block.split('\n'))).join('')
}

function blockToHtml(lines: string[]): string {
  const heading = lines[0].match(/^(#{1,3}) (.*)$/)
  if (heading) {
    const { length: level } = heading[1]
    const rest = lines.length > 1 ? blockToHtml(lines.slice(1)) : ''
    return `<h${level}>${inline(heading[2])}</h${level}>${rest}`
  }
  const first = lines[0].match(listItem)
  if (!first) return `<p>${lines.map(inline).join('<br>')}</p>`

  // A line that doesn't start a list item continues the previous one.
  const items: string[] = []
  for (const line of lines) {
    const item = line.match(listItem)
    if (item) items.push(inline(item[2]))
    else items[items.length - 1] += `<br>${inline(line.trim())}`
  }
  const list = items.map(item => `<li>${item}</li>`).join('')
  return first[1] ? `<ol start="${first[1]}">${list}</ol>` : `<ul>${list}</ul>`
}
