/** Decodes the percent-escapes of a path. A path that cannot be decoded is returned as it is. */
export function decodePath(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}
