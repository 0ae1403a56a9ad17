import type { Database } from 'better-sqlite3'
import { beforeEach, expect, test } from 'vitest'
import { type AnalysisJob, AnalysisJobRepo } from './analysis-job-repo'
import { SearchResultRepo } from './search-result-repo'
import { insertBrand, openTestDatabase } from './testing'

let db: Database
let jobs: AnalysisJobRepo

beforeEach(() => {
  db = openTestDatabase()
  jobs = new AnalysisJobRepo(db)
  insertBrand(db, 'brand')
  return () => db.close()
})

const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()

function addJob(fields: Partial<AnalysisJob> = {}) {
  const answer = new SearchResultRepo(db).create({ brand_id: 'brand' })
  const { id } = jobs.create({ search_result_id: answer.id, brand_id: 'brand', origin_run_id: 'run' })
  for (const [name, value] of Object.entries(fields))
    db.prepare(`UPDATE search_result_analysis_jobs SET ${name} = ? WHERE id = ?`).run(value, id)
  return jobs.get(id)
}

test('an answer has one job', () => {
  const job = addJob()
  expect(job).toMatchObject({ status: 'pending', attempts: 0, origin_run_id: 'run', server_job_id: null })
  jobs.markFailed(job.id, 'x')
  const again = { search_result_id: job.search_result_id, brand_id: 'brand' }
  expect(jobs.createIfAbsent(again)).toBeNull()
  expect(jobs.findBySearchResultId(job.search_result_id)).toMatchObject({ id: job.id, status: 'failed' })
  expect(() => jobs.create(again)).toThrow(
    `Analysis job for search_result_id ${job.search_result_id} already exists`,
  )
  expect(() => jobs.update()).toThrow('not supported')
})

test('the oldest due job is acquired first', () => {
  const waiting = addJob({ created_at: hoursAgo(4), next_retry_at: hoursAgo(-1) })
  const younger = addJob({ created_at: hoursAgo(1), next_retry_at: hoursAgo(2) })
  const older = addJob({ created_at: hoursAgo(2).slice(0, 19).replace('T', ' ') })
  const take = () => jobs.acquireNextPending()?.id
  expect([take(), take(), take()]).toEqual([older.id, younger.id, undefined])

  jobs.markRetry(older.id, 2, 0)
  expect(jobs.acquireNextPending()).toMatchObject({ id: older.id, status: 'processing', attempts: 2 })
  jobs.markRetry(older.id, 3, 60_000)
  expect(take()).toBeUndefined()
  expect(jobs.get(waiting.id).status).toBe('pending')
})

test('the answers of a deleted brand are not analysed, so that they neither cost anything nor delay others', () => {
  addJob()
  db.exec("UPDATE brands SET status = 'archived'")
  expect([jobs.isAnyDue(), jobs.acquireNextPending()]).toEqual([false, null])
})

test('submitted jobs are polled in turn until they are reset for re-analysis', () => {
  const [first, second] = [addJob(), addJob()]
  jobs.acquireNextPending()
  jobs.acquireNextPending()
  expect(jobs.listProcessingWithServerJob(5)).toEqual([])
  jobs.markSubmitted(second.id, 's2')
  jobs.markSubmitted(first.id, 's1')
  expect(jobs.listProcessingWithServerJob(5)).toHaveLength(2)
  expect(jobs.listProcessingWithServerJob(1)).toHaveLength(1)

  jobs.markCompleted(first.id)
  expect(jobs.get(first.id)).toMatchObject({ status: 'completed', server_job_id: 's1' })
  jobs.resetForReanalysis(first.id)
  expect(jobs.get(first.id)).toMatchObject({ status: 'processing', server_job_id: null })
  expect(jobs.listProcessingWithServerJob(5).map(job => job.id)).toEqual([second.id])
})

test('start-up revives jobs that failed for lack of a sign-in and releases orphaned jobs', () => {
  const failed = (last_error: string) =>
    addJob({ status: 'failed', attempts: 5, created_at: hoursAgo(1000), last_error }).id
  const revived = [failed('AUTH_REFRESH_FAILED: x'), failed('refused: unauthorized')]
  const dead = [failed('JOB_EXPIRED: x'), failed('validation: x')]
  expect(jobs.reviveAuthFailedJobs()).toBe(2)
  for (const id of revived)
    expect(jobs.get(id)).toMatchObject({ status: 'pending', attempts: 0, last_error: null })
  for (const id of dead) expect(jobs.get(id).status).toBe('failed')

  const taken = addJob({ status: 'processing', attempts: 2, next_retry_at: hoursAgo(-1) }).id
  const submitted = addJob({ status: 'processing', server_job_id: 's' }).id
  expect(jobs.resetOrphanProcessingJobs()).toBe(1)
  expect(jobs.get(taken)).toMatchObject({ status: 'pending', attempts: 2, next_retry_at: null })
  expect(jobs.get(submitted).status).toBe('processing')
})
