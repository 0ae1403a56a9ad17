import { z } from 'zod'

/** The path under the service's base URL that is used when no other update server is configured. */
export const UPDATE_SERVER_PATH = '/updates'
/** The feed file lies in the folder for its system and processor, next to the archive that it names. */
export const UPDATE_FEED_FILE = 'latest.json'

const systemWords: Record<string, string> = { darwin: 'mac', win32: 'win' }

/** Returns the update server's folder for a system: "linux-x64", "mac-arm64" or "win-x64". */
export const updateFeedFolder = (platform: string, arch: string) =>
  `${systemWords[platform] ?? platform}-${arch}`

/** Packs and unpacks releases. On Windows the PATH may name another tar first, which takes "C:" for a computer's name. */
export const tarProgram =
  process.platform === 'win32' ? `${process.env.SystemRoot}\\System32\\tar.exe` : 'tar'

const versionPattern = /^\d+\.\d+\.\d+(-[0-9A-Za-z.-]+)?(\+[0-9A-Za-z.-]+)?$/

/** Describes a release. It is written during packaging and read by the installed applications. */
export const updateFeedSchema = z.object({
  version: z.string().regex(versionPattern),
  notes: z
    .union([z.string(), z.array(z.union([z.string(), z.object({ note: z.string().optional() })]))])
    .optional(),
  /** The plain file name of a gzipped tar archive that contains the application folder. */
  archive: z.string().regex(/^\w[\w.+-]*$/),
  size: z.int().positive(),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
  /** The base64 Ed25519 signature of `signedText`. Applications that have the maker's public key require it. */
  signature: z.base64().optional(),
})
export type UpdateFeed = z.infer<typeof updateFeedSchema>

/** The version and system are signed along with the hash, so that an old archive cannot be passed off as a new one. */
export const signedText = (feed: Pick<UpdateFeed, 'version' | 'sha256'>, folder: string) =>
  `${folder} ${feed.version} ${feed.sha256}`

/** Compares versions by Semantic Versioning 2.0.0 precedence, ignoring build metadata. */
export function isNewerVersion(version: string, than: string): boolean {
  const [a, b] = [version, than].map(text => {
    const [core, ...rest] = text.split('+')[0].split('-')
    return { core: core.split('.').map(Number), pre: rest.length ? rest.join('-').split('.') : [] }
  })
  for (let i = 0; i < 3; i++) if (a.core[i] !== b.core[i]) return a.core[i] > b.core[i]
  if (!a.pre.length || !b.pre.length) return !a.pre.length && b.pre.length > 0
  for (let i = 0; i < Math.max(a.pre.length, b.pre.length); i++) {
    const [x, y] = [a.pre[i], b.pre[i]]
    if (x === y) continue
    if (x === undefined || y === undefined) return y === undefined
    const [numericX, numericY] = [/^\d+$/.test(x), /^\d+$/.test(y)]
    if (numericX && numericY) return Number(x) > Number(y)
    return numericX === numericY ? x > y : numericY
  }
  return false
}
