import { z } from 'zod'

/** Under the service's base address, where no other update server is set. */
export const UPDATE_SERVER_PATH = '/updates'
/** Lies in the folder of its system and processor, beside the archive that it names. */
export const UPDATE_FEED_FILE = 'latest.json'

const systemWords: Record<string, string> = { darwin: 'mac', win32: 'win' }

/** "linux-x64", "mac-arm64", "win-x64": the update server has one folder for each. */
export const updateFeedFolder = (platform: string, arch: string) =>
  `${systemWords[platform] ?? platform}-${arch}`

const versionPattern = /^\d+\.\d+\.\d+(-[0-9A-Za-z.-]+)?(\+[0-9A-Za-z.-]+)?$/

/** What a release offers; written when it is packed, read by the applications that it replaces. */
export const updateFeedSchema = z.object({
  version: z.string().regex(versionPattern),
  notes: z
    .union([z.string(), z.array(z.union([z.string(), z.object({ note: z.string().optional() })]))])
    .optional(),
  /** A plain file name: a gzipped tar archive with the application folder in it. */
  archive: z.string().regex(/^\w[\w.+-]*$/),
  size: z.int().positive(),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
  /** Ed25519, base64, over `signedText`. Required by applications that carry the maker's public key. */
  signature: z.base64().optional(),
})
export type UpdateFeed = z.infer<typeof updateFeedSchema>

/** Version and system are signed with the hash, so that an old archive can't be offered as a new one. */
export const signedText = (feed: Pick<UpdateFeed, 'version' | 'sha256'>, folder: string) =>
  `${folder} ${feed.version} ${feed.sha256}`

/** Precedence of Semantic Versioning 2.0.0; build metadata doesn't count. */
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
