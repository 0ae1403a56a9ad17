import { useQuery, useQueryClient } from '@tanstack/react-query'
import { tracker } from '../usage/tracker'
import { type CronTask, cronTasksApi } from './cron-tasks-api'

export type TaskChanges = Parameters<typeof cronTasksApi.update>[2]

const UPDATE_TYPES = [
  ['name', 'rename'],
  ['status', 'status'],
  ['cron_expression', 'schedule'],
  ['description', 'description'],
] as const

/** Tasks that the agent has deleted stay stored. A default one stays listed too, so that the user can restore it. */
const isListed = ({ status, is_default }: CronTask) => status !== 'deleted' || is_default

/** Loads a brand's scheduled tasks and changes them. A failed request has already shown its own toast. */
export function useCronTasks(brandId: string) {
  const client = useQueryClient()
  const queryKey = ['cron_tasks', brandId]
  const { data, error, refetch } = useQuery({
    queryKey,
    queryFn: async () => (await cronTasksApi.listByBrand(brandId)).filter(isListed),
  })

  const describe = ({ id, task_type, is_default }: CronTask) => ({
    brand_id: brandId,
    task_id: id,
    task_type,
    is_default,
  })

  /** Resolves to whether the changes were stored. */
  async function updateTask(task: CronTask, changes: TaskChanges) {
    try {
      await cronTasksApi.update(brandId, task.id, changes)
    } catch (error) {
      console.error('Failed to update the scheduled task:', error)
      return false
    }
    tracker.track('workspace_cron_update', {
      ...describe(task),
      update_type: UPDATE_TYPES.find(([field]) => field in changes)?.[1] ?? 'rename',
      new_status: changes.status,
      new_cron_expression: changes.cron_expression,
    })
    await refetch()
    return true
  }

  async function deleteTask(task: CronTask) {
    try {
      await cronTasksApi.delete(brandId, task.id)
    } catch (error) {
      return console.error('Failed to delete the scheduled task:', error)
    }
    tracker.track('workspace_cron_delete', describe(task))
    client.setQueryData<CronTask[]>(queryKey, tasks => tasks?.filter(({ id }) => id !== task.id))
  }

  return { tasks: data, error, reload: () => void refetch(), updateTask, deleteTask }
}
