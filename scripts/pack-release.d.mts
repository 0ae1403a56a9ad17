export function packRelease(options: {
  /** The folder that an update server can serve; inside it each system has one of its own. */
  out: string
  /** Default: the project's own. */
  version?: string
  notes?: string
  /** From 1, the quickest, to 9, the smallest. */
  compression?: number
}): Promise<{ archive: string; size: number }>

/** Makes the folder, such as an installation has it. */
export function assembleRelease(folder: string, version: string): Promise<void>
