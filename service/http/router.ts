import { type Handler, type Routes, ServiceError } from './call'

interface Found {
  /** The route's key in the table. */
  route: string
  handler: Handler
  params: Record<string, string>
}

/** Returns a function that finds the first route matching a method and path. */
export function router(routes: Routes): (method: string, path: string) => Found | undefined {
  const rows = Object.entries(routes).map(([route, handler]) => {
    const [method, path] = route.split(' ')
    const pattern = path.replaceAll('.', '\\.').replace(/:(\w+)/g, '(?<$1>[^/]+)')
    return { route, handler, method, pattern: new RegExp(`^${pattern}$`) }
  })
  return (method, path) => {
    for (const { route, handler, ...row } of rows) {
      const match = row.method === method && row.pattern.exec(path)
      if (match) return { route, handler, params: decode(match.groups) }
    }
  }
}

function decode(params: Record<string, string> = {}) {
  try {
    return Object.fromEntries(Object.entries(params).map(([name, text]) => [name, decodeURIComponent(text)]))
  } catch {
    throw new ServiceError(400, 'validation', '地址的编码无效')
  }
}
