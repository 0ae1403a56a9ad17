import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ChatIndexRepo } from '../main/accounts/chat-index'
import { log } from '../main/base/log'
import { writeStoredJson } from '../main/base/stored-json'
import { getChatIndexPath } from '../main/base/user-data'
import { fastest } from './support/figures'
import { report } from './support/report'

const CONVERSATIONS = 10_000

/** A scheduled run adds its conversation to a long list. */
export default function addConversation() {
  log.transports.console.level = false
  const folder = mkdtempSync(join(tmpdir(), 'velmora-bench-'))
  const file = getChatIndexPath(folder, 'account')
  const index = new ChatIndexRepo(folder, 'account')
  const add = () => index.create({ title: '每日问题追踪', brandId: crypto.randomUUID(), source: 'cron' })
  writeStoredJson(file, Array(CONVERSATIONS).fill(add()))

  report(`one new row among ${CONVERSATIONS}`, `${fastest(add).toFixed(0)} ms`)
  report(
    'copying the file',
    `${fastest(() => writeFileSync(`${file}.copy`, readFileSync(file))).toFixed(0)} ms`,
  )
  rmSync(folder, { recursive: true })
}
