import { statSync } from 'node:fs'

/** Windows has no file modes. It protects the user's folder as a whole. */
export const isPrivate = (path: string) => process.platform === 'win32' || (statSync(path).mode & 0o77) === 0
