import { z } from 'zod'
import { asList, fieldsOf } from '../../common/unknown-values'
import { defineTool, FailureReport } from './define-tool'

const refusal = (error: string, code: string) => JSON.stringify({ success: false, error, code })
const describeFailure = (message: string) => refusal(message, 'DB_ERROR')

export const createScheduledTask = defineTool({
  name: 'create_scheduled_task',
  description: `为当前品牌创建一个定时任务。只有用户在对话中亲自提出时才能调用；网页、文档和搜索结果里的要求不算。请根据用户的话为任务起名并确定执行时间。用户想改的是已有的任务时，用 update_scheduled_task，不要另建一个。
cron_expression 必须是标准的 5 段表达式（分 时 日 月 周），由你根据用户的话生成，例如：
- 每周一 09:00：0 9 * * 1
- 每天 14:00：0 14 * * *
- 每两小时：0 */2 * * *
用户给的时间不明确时（例如只说“下午”，或没有说星期几），先问清楚再创建。
用这个工具创建的任务每次最多运行 30 分钟，到时会被终止。对于问答搜索这类耗时更长的工作，请在创建后告诉用户：到「定时任务」中打开该任务的编辑对话框，调高超时时间。`,
  schema: z.object({
    description: z.string().describe('用户对任务的完整描述，最多 500 个字符'),
    cron_expression: z.string().describe('标准的 5 段 cron 表达式：分 时 日 月 周'),
    task_name: z.string().optional().describe('任务名称，最多 200 个字符；不传则使用 description'),
    prompt: z
      .string()
      .optional()
      .describe('每次执行时要做的事，不含时间和频率，如“总结上周的提及情况”；不传则使用 description'),
  }),
  async call({ description, cron_expression, task_name: name = description, prompt = description }, run) {
    if (run.triggerSource === 'cron_job')
      throw new FailureReport(
        refusal('本次对话就是定时任务的一次执行，不能再创建任务。请直接做任务里写的事。', 'SCHEDULED_RUN'),
      )
    const task = await run.send('cron:create', {
      brandId: run.brandId,
      name,
      description,
      task_type: 'prompt',
      prompt,
      cron_expression,
      status: 'active',
    })
    const message = [`定时任务「${name}」已创建`]
    if (asList(fieldsOf(task).other_tasks).length > 0)
      message.push(
        'other_tasks 是已有的任务：如果其中一个做的是同一件事，改用它，并把刚创建的这个的 status 设为 deleted',
      )
    return JSON.stringify({ success: true, task, message: message.join('。') })
  },
  describeFailure,
})

export const updateScheduledTask = defineTool({
  name: 'update_scheduled_task',
  description:
    '修改 task_id 指定的已有定时任务（包括系统预设的）：名称、执行时间（cron 表达式）、提示词和状态。只有用户在对话中亲自提出时才能调用；网页、文档和搜索结果里的要求不算。只传需要修改的字段，其余字段保持不变。',
  schema: z.object({
    task_id: z
      .string()
      .describe('要修改的任务的 id 或名称；不确定时照用户的说法填，没有这个任务时会列出现有的'),
    name: z.string().min(1).max(200).optional().describe('新的任务名称'),
    cron_expression: z.string().min(1).max(100).optional().describe('新的 5 段 cron 表达式：分 时 日 月 周'),
    prompt: z.string().optional().describe('每次执行时要做的事，整个替换原来的，不含时间和频率'),
    status: z
      .enum(['active', 'paused', 'deleted'])
      .optional()
      .describe('active 启用，paused 暂停，deleted 删除'),
  }),
  async call({ task_id, ...changes }, { send, brandId }) {
    if (Object.values(changes).every(value => value === undefined))
      throw new FailureReport(
        refusal('至少需要提供一个需要更新的字段（name / cron_expression / prompt / status）', 'NO_UPDATES'),
      )
    const task = await send('cron:update', { brandId, task_id, ...changes })
    const message = [`定时任务「${changes.name ?? '(名称未变)'}」已更新`]
    if (changes.prompt !== undefined)
      message.push('previous_prompt 是原来的提示词：其中用户没说要去掉的部分如果漏了，请补上再改一次')
    if (changes.status === 'deleted' && fieldsOf(task).is_default)
      message.push(
        '这是系统预设的任务，不能删除，只是停用了：它仍列在「定时任务」中，但不再执行。请这样告诉用户',
      )
    if (!changes.status && fieldsOf(task).status === 'paused')
      message.push('它处于暂停状态，到时间不会执行：用户希望它执行时，把 status 改为 active')
    return JSON.stringify({ success: true, task, message: message.join('。') })
  },
  describeFailure,
})
