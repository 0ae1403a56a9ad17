import { mkdirSync, mkdtempSync, readFileSync, rmdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { isPrivate } from '../../common/testing'
import { log } from '../base/log'
import { SecurityAuditLogger } from './audit-log'

const userData = mkdtempSync(join(tmpdir(), 'audit-'))
const path = join(userData, 'security-audit.log')
afterEach(() => {
  vi.useRealTimers()
  rmSync(userData, { recursive: true })
})

test('records reach the file within 30 seconds; a failed write loses only its own records', () => {
  vi.useFakeTimers({ now: new Date('2026-03-01T00:00:00.000Z') })
  const error = vi.spyOn(log, 'error')
  const audit = new SecurityAuditLogger(userData)

  mkdirSync(path)
  audit.log('navigation_blocked', { url: 'https://lost.test/' })
  vi.advanceTimersByTime(30_000)
  expect(error).toHaveBeenCalledWith('[audit-logger] Failed to write log:', expect.any(Error))
  rmdirSync(path)

  audit.log('navigation_blocked', { url: 'https://a.test/"' })
  audit.log('browser_status', { brandId: 'b' })
  vi.advanceTimersByTime(30_000)
  audit.log('browser_status', { brandId: 'last' })
  audit.destroy()

  const record = (type: string, seconds: string, details: object) =>
    `${JSON.stringify({ type, timestamp: `2026-03-01T00:${seconds}.000Z`, details })}\n`
  expect(readFileSync(path, 'utf8')).toBe(
    record('navigation_blocked', '00:30', { url: 'https://a.test/"' }) +
      record('browser_status', '00:30', { brandId: 'b' }) +
      record('browser_status', '01:00', { brandId: 'last' }),
  )
  expect(isPrivate(path)).toBe(true)
})
