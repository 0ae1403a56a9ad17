/** Tables and code, which the converter handles, or a line break with text after it. */
const LINE_BREAK = /<(table|pre)\b.*?<\/\1>|<br\b[^>]*>(?!(?:<br\b[^>]*>|\u200b)*(?:<wbr>)?<\/)/gs

/**
 * Prepares the editor's HTML for its converter, which would turn a line break into a mere line feed. Exports and
 * other programs show that as a space.
 */
export const keepLineBreaks = (html: string) =>
  html.replace(LINE_BREAK, match => (match.startsWith('<br') ? '  \n' : match))

/** A line break before the caret at the end of a block is visible only if another one follows. */
export const showLastLineBreak = (html: string) => html.replace(/<br\b[^>]*><wbr>(?=<\/)/, '$&<br>')
