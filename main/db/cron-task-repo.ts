import type { CronTask } from '../../common/schemas/cron-tasks'
import { log } from '../base/log'
import { BaseRepository, given } from './base-repository'
import { defaultCronTasks } from './default-cron-tasks'

type CronTaskFields = Partial<Omit<CronTask, 'id' | 'brand_id' | 'created_at' | 'updated_at'>>

export class CronTaskRepo extends BaseRepository<CronTask> {
  protected readonly tableName = 'cron_tasks'

  create({
    brandId,
    ...fields
  }: CronTaskFields &
    Pick<CronTask, 'name' | 'task_type' | 'cron_expression'> & { brandId: string }): CronTask {
    const id = this.generateId()
    const now = this.now()
    this.insert({
      ...given(fields),
      id,
      brand_id: brandId,
      last_run_at: null,
      created_at: now,
      updated_at: now,
    })
    return this.get(id)
  }

  update(id: string, fields: CronTaskFields): CronTask {
    this.get(id)
    this.write(id, { ...given(fields), updated_at: this.now() }, ['brand_id', 'created_at'])
    return this.get(id)
  }

  /** Creates all default tasks for a brand, unless it already has one in any status. */
  seedDefaults(brandId: string): CronTask[] {
    if (this.prepare('SELECT 1 FROM cron_tasks WHERE brand_id = ? AND is_default = 1').get(brandId)) {
      log.debug(`[CronTaskRepo] seedDefaults: skip brand ${brandId}, defaults already exist`)
      return []
    }
    const tasks = this.db.transaction(() =>
      defaultCronTasks.map(task => this.create({ ...task, brandId, task_type: 'prompt', is_default: true })),
    )()
    log.info(`[CronTaskRepo] seedDefaults: created ${tasks.length} default tasks for brand ${brandId}`)
    return tasks
  }
}
