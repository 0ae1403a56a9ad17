/**
 * Replaces a passage of a file's text. The model writes "\n" between lines, whatever the file has there, so all three
 * texts get the file's first line end.
 */
export function replaceText(content: string, oldString: string, newString: string, replaceAll: boolean) {
  const lineEnd = /\r?\n/.exec(content)?.[0] ?? '\n'
  const [text, passage, replacement] = [content, oldString, newString].map(part =>
    part.replace(/\r?\n/g, lineEnd),
  )
  if (!passage && text) throw new Error('oldString cannot be empty when file has content')
  const parts = passage ? text.split(passage) : ['', '']
  const occurrences = parts.length - 1
  if (!occurrences) throw new Error(`String not found in file: '${oldString}'`)
  if (occurrences > 1 && !replaceAll)
    throw new Error(
      `String '${oldString}' appears ${occurrences} times in file. Use replace_all=true to replace all of them, ` +
        'or give a longer passage that appears once.',
    )
  return { text: parts.join(replacement), occurrences }
}
