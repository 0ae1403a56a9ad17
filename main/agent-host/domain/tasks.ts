import type { Database } from 'better-sqlite3'
import { AppError } from '../../../common/app-error'
import type { CronTask } from '../../../common/schemas/cron-tasks'
import { CronTaskRepo } from '../../db/cron-task-repo'
import type { ScheduledTasks } from '../scheduled-tasks'
import type { AuditLog, DomainHandlers } from './handlers'

export interface TaskDependencies {
  db: Database
  auditLogger: AuditLog
  tasks: Pick<ScheduledTasks, 'create' | 'update'>
}

/** Creates the methods that add and change a brand's scheduled tasks. The agent learns of the others from the replies. */
export function createTaskHandlers({ db, auditLogger, tasks }: TaskDependencies) {
  const listTasks = (brandId: string) => new CronTaskRepo(db).listByBrandId(brandId)

  return {
    // Only the user may give a task a longer timeout, since it holds the browser for that long.
    'cron:create'({ timeout_minutes: _timeout, is_default: _isDefault, ...fields }, { brandId }) {
      auditLogger.log('cron:create', { brandId, taskName: fields.name })
      const others = listTasks(brandId).filter(isKept)
      const namesake = others.find(({ name }) => name === fields.name)
      if (namesake)
        throw new AppError(
          'validation',
          `已经有这个任务：\n${describeTask(namesake)}\n要改它，就用 update_scheduled_task；确实是另一件事，就换一个名称。`,
        )
      const data = { ...tasks.create(fields), other_tasks: others.map(describeTask) }
      return { data, syncDomains: ['cron_tasks'] }
    },

    'cron:update'({ brandId, task_id: taskId, ...changes }) {
      auditLogger.log('cron:update', { brandId, taskId, fields: Object.keys(changes) })
      const { id, prompt } = findTask(listTasks(brandId), taskId)
      const task = tasks.update(id, changes)
      // The agent often knows only what the user wants changed, and can restore the rest from the earlier prompt.
      const data = changes.prompt === undefined ? task : { ...task, previous_prompt: prompt }
      return { data, syncDomains: ['cron_tasks'] }
    },
  } satisfies DomainHandlers
}

/** A task that was deleted in a conversation stays stored, so that it can be activated again. */
const isKept = ({ status }: CronTask) => status !== 'deleted'

const describeTask = ({ id, name, cron_expression, status, prompt }: CronTask) =>
  `- ${name}（id ${id}，${cron_expression}，${status}）：${prompt}`

/** Finds a task by its id or name. If none or several match, the error lists all. */
function findTask(tasks: CronTask[], idOrName: string): CronTask {
  const matches = tasks.filter(task => task.id === idOrName || (task.name === idOrName && isKept(task)))
  if (matches.length === 1) return matches[0]
  const problem = matches.length ? `有 ${matches.length} 个任务叫“${idOrName}”` : `没有叫“${idOrName}”的任务`
  const list = tasks.map(describeTask).join('\n') || '（无）'
  throw new AppError(
    'not_found',
    `${problem}。现有的任务如下，请用 id 修改用户说的那一个，不要另建：\n${list}`,
  )
}
