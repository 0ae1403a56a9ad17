import { existsSync } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Track } from '../../common/usage-events'
import { log } from '../base/log'

/** Reports the crash dumps of earlier runs once and deletes them. */
export async function reportPreviousCrashes(dumpsDir: string, track: Track) {
  try {
    if (!existsSync(dumpsDir)) return
    const names = await readdir(dumpsDir, { recursive: true })
    const dumps = names.filter(name => name.endsWith('.dmp')).map(name => join(dumpsDir, name))
    if (!dumps.length) return

    log.info(`[TrackingManager] Found ${dumps.length} historical native crash dump files.`)
    const times = await Promise.all(dumps.map(async dump => (await stat(dump)).mtimeMs))
    track('sys_previous_native_crash', {
      crash_dump_count: dumps.length,
      last_crash_time: Math.max(...times),
      dump_files: dumps.map(dump => basename(dump)),
    })
    for (const dump of dumps)
      await rm(dump).catch(error =>
        log.warn(`[TrackingManager] Failed to delete native crash dump file ${dump}:`, error),
      )
  } catch (error) {
    log.error('[TrackingManager] Error checking previous native crashes:', error)
  }
}
