/**
 * The path that the chip of an attached file carries: below the brand's folder, each segment encoded. Only a
 * reference to lines at the end stays as it is; any other "#" belongs to a name.
 */
export function encodeAttachedTagPath(rawPath: string): string {
  const [, file, lines = ''] = /^(.*?)(#L\d+(?:[-~]L?\d+)?)?$/s.exec(rawPath)!
  return (
    file!
      .replace(/^\/?brands\/[^/]+\/(?=.)/s, '')
      .replace(/^\//, '')
      .split('/')
      .map(encodeURIComponent)
      .join('/') + lines
  )
}
