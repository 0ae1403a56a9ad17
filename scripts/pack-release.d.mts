export function packRelease(options: {
  /** The folder for the update server. Each system gets a subfolder. */
  out: string
  /** Defaults to the version in package.json. */
  version?: string
  notes?: string
  /** The gzip level, from 1 (fastest) to 9 (smallest). */
  compression?: number
}): Promise<{ archive: string; size: number }>

/** Creates the application folder as it is installed. */
export function assembleRelease(folder: string, version: string): Promise<void>
