import type { Database } from 'better-sqlite3'
import { AppError } from '../../../common/app-error'
import { CronTaskRepo } from '../../db/cron-task-repo'
import type { ScheduledTasks } from '../scheduled-tasks'
import type { AuditLog, DomainHandlers } from './handlers'

export interface TaskDependencies {
  db: Database
  auditLogger: AuditLog
  tasks: Pick<ScheduledTasks, 'create' | 'update'>
}

/** Creates the methods that add and change a brand's scheduled tasks. */
export function createTaskHandlers({ db, auditLogger, tasks }: TaskDependencies) {
  return {
    // Only the user may give a task a longer timeout, since it holds the browser for that long.
    'cron:create'({ timeout_minutes: _timeout, is_default: _isDefault, ...fields }, { brandId }) {
      auditLogger.log('cron:create', { brandId, taskName: fields.name })
      return { data: tasks.create(fields), syncDomains: ['cron_tasks'] }
    },

    'cron:update'({ brandId, task_id: taskId, ...changes }) {
      auditLogger.log('cron:update', { brandId, taskId, fields: Object.keys(changes) })
      if (new CronTaskRepo(db).find(taskId)?.brand_id !== brandId)
        throw new AppError('not_found', `cron_tasks with id "${taskId}" not found`)
      return { data: tasks.update(taskId, changes), syncDomains: ['cron_tasks'] }
    },
  } satisfies DomainHandlers
}
