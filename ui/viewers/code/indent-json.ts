const TOKENS = /"[^"\\]*(?:\\.[^"\\]*)*"|\{\s*\}|\[\s*\]|[{}[\],:]|[^\s"{}[\],:]+/g

/** Indents JSON by two spaces without parsing its values, which would round long numbers. Other text is returned as is. */
export function indentJson(text: string) {
  try {
    JSON.parse(text)
  } catch {
    return text
  }
  let depth = 0
  const newLine = (step: number) => {
    depth += step
    return `\n${'  '.repeat(depth)}`
  }
  return Array.from(text.matchAll(TOKENS), ([token]) => {
    if (token === '{' || token === '[') return token + newLine(1)
    if (token === '}' || token === ']') return newLine(-1) + token
    if (token === ',') return token + newLine(0)
    if (token === ':') return ': '
    return token.startsWith('"') ? token : token.replace(/\s/g, '')
  }).join('')
}
