import { readFile } from 'node:fs/promises'
import { extname, join, sep } from 'node:path'
import type { ServedFile } from '../../runtime/types'

const types: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
}

/** Serves the built pages in the folder with the content security policy. Files outside the folder are not served. */
export function servePages(folder: string, contentPolicy: () => string) {
  const headers = () => ({ 'Content-Security-Policy': contentPolicy() })
  return async (path: string): Promise<ServedFile | undefined> => {
    const file = join(folder, path)
    if (!file.startsWith(folder + sep)) return undefined
    try {
      const type = types[extname(file).toLowerCase()] ?? 'application/octet-stream'
      return { body: await readFile(file), type, headers: headers() }
    } catch {
      return undefined
    }
  }
}
