/**
 * Encodes the path for an attached file's chip: relative to the brand's folder, with each segment encoded. A trailing
 * line reference is left as it is; any other "#" is treated as part of a name.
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
