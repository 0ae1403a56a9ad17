const FENCED_CODE = /^ {0,3}(?<fence>```|~~~)[\s\S]*?^ {0,3}\k<fence>/
const INLINE_CODE = /`[^`\n]*`/
/** The alternative text is often a file name such as "a[1].png". */
const MARKDOWN_IMAGE =
  /!\[(?:\\[\s\S]|[^\\[\]]|\[[^[\]]{0,1000}\]){0,1000}\]\((?<target>[^()\n]*(?:\([^()\n]*\)[^()\n]*)*)\)/
const HTML_IMAGE = /<img\s(?:[^<>]*?\s)?src\s*=\s*(?:"(?<double>[^"]*)"|'(?<single>[^']*)')/
const PATTERN = [FENCED_CODE, INLINE_CODE, MARKDOWN_IMAGE, HTML_IMAGE].map(({ source }) => source).join('|')

/**
 * Replaces the source of every Markdown and HTML image outside of code. `replace` is called once for each distinct
 * source, one after another, and returns undefined to leave it as it is.
 */
export async function replaceImageSources(
  markdown: string,
  replace: (source: string) => Promise<string | undefined>,
): Promise<string> {
  const replacements = new Map<string, string | undefined>()
  let result = ''
  let position = 0
  for (const { source, start } of findImageSources(markdown)) {
    if (!replacements.has(source)) replacements.set(source, await replace(source))
    result += markdown.slice(position, start) + (replacements.get(source) ?? source)
    position = start + source.length
  }
  return result + markdown.slice(position)
}

export function* findImageSources(markdown: string) {
  for (const { 0: whole, index, groups = {} } of markdown.matchAll(new RegExp(PATTERN, 'gim'))) {
    const written = groups.target ?? groups.double ?? groups.single ?? ''
    const source = groups.target ? destinationOf(written) : written.trim()
    // Every match ends with the source as it was written, followed by one closing character.
    if (source) yield { source, start: index + whole.length - 1 - written.length + written.indexOf(source) }
  }
}

/** Removes the optional title and angle brackets from what stands in an image's parentheses. */
function destinationOf(target: string) {
  const destination = target
    .trim()
    .replace(/\s("[^"]*"|'[^']*')$/, '')
    .trimEnd()
  return destination.startsWith('<') && destination.endsWith('>') ? destination.slice(1, -1) : destination
}
