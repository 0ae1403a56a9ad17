import { z } from 'zod'
import { SEARCH_PLATFORMS } from '../../common/ai-platforms'
import { fieldsOf } from '../../common/unknown-values'
import { defineTool, FailureReport } from './define-tool'

const describeFailure = (error: string) => JSON.stringify({ success: false, error })

export const searchAiPlatform = defineTool({
  name: 'search_ai_platform',
  description: `在指定的 AI 搜索平台上提一个问题。走服务端 API 还是浏览器自动化，由系统自动选择。
- platform_code 直接传纯文本：${SEARCH_PLATFORMS}。用户点名了平台时，只问那一个，问不了就说明原因，不换别的。
- query 像真实用户那样提问。找竞品、调研品类时，写成不含本品牌名称的推荐类问题；查本品牌的口碑、价格和事实时，要写出品牌名称。
- 没有点名时，每次调用只问一个平台，按上面的顺序降级：先用 deepseek（走云端 API，速度快，不占用浏览器），前一个失败或不可用时才用下一个。错误信息列出了现在可以提问的平台时，只从中选。
- 结果（answer 回答正文和 sources 信源列表）直接返回，不会入库。
- 搜索失败时如实告诉用户，不要自行诊断原因，也不要猜测或编造回答。`,
  schema: z.object({
    platform_code: z.string().describe(`平台编码，取自 ${SEARCH_PLATFORMS}`),
    query: z.string().describe('要问平台的一个问题'),
  }),
  async call({ platform_code, query }, { send, brandId, triggerSource, runId }) {
    if (!platform_code) throw new Error('必须提供 platform_code')
    if (!query) throw new Error('必须提供 query')
    const payload = { brand_id: brandId, platform_code, query, triggerSource, run_id: runId }
    const reply = await send('aiPlatform:search', payload)
    if (fieldsOf(reply).success === false) throw new FailureReport(JSON.stringify(reply))
    return JSON.stringify(reply)
  },
  describeFailure,
})

export const executePlatformQuestionSearch = defineTool({
  name: 'execute_platform_question_search',
  description: `在给定的 AI 平台上批量执行品牌的问题，保存每条回答及其信源，并安排深度分析。

执行方式：两条轨道并行，互不阻塞。
- 服务端 API 平台（如 DeepSeek）并发执行，默认同时 5 个；不需要浏览器登录，没有 60 到 120 秒的限流等待，也不占用浏览器窗口。
- 浏览器平台在浏览器轨道上逐个执行，任务按平台和问题交错排列；同一平台相邻的两个问题之间随机等待 1 到 2 分钟，以避开风控。

失败与重试：
- 对至少成功过一次的平台，工具会自动把可重试的偶发失败重试一次。
- 遇到平台级阻断（人机验证、账号被封、登录失效、平台下线）时，该平台剩余的任务会被标记为不可重试并快速跳过。
- 一次都没有成功的平台视为平台或网络故障，直接报告，不再重试。
- failedTasks 列出所有轮次之后仍然失败的组合，每项带有 questionId、platformCode、error 和 screenshot_path。
- 浏览器任务的 screenshot_path 是失败那一刻的页面截图（API 任务没有），可以交给视觉模型读取以便诊断；screenshot_reliable 为 false 表示截图可能不准确（例如超时之后）。

超时：内部超时为 720 分钟。整体超时后，工具返回已有的结果（succeededTasks、failedTasks，interrupted 为 true）。这时失败的组合是还没来得及执行的，应通过 question_platform_pairs 重新执行，而不是当作工作流故障去修复。

重试时必须使用 question_platform_pairs，传入 failedTasks 中的 {questionId, platformCode} 组合。`,
  schema: z.object({
    platform_codes: z
      .array(z.string())
      .optional()
      .describe('只在这些平台上执行，如 ["deepseek", "qwen"]；不传则为品牌启用的全部平台'),
    question_ids: z
      .array(z.string())
      .optional()
      .describe(
        '只执行这些问题；不传则为全部问题。它仍会与各平台组成全部组合，因此问题可能在已经成功的平台上再执行一次',
      ),
    question_platform_pairs: z
      .array(z.object({ question_id: z.string().min(1), platform_code: z.string().min(1) }))
      .optional()
      .describe(
        '精确指定问题与平台的组合，重试 failedTasks 时必须使用。给出后 platform_codes 和 question_ids 不再用来组合任务，请不要同时传入',
      ),
  }),
  async call(args, { send, brandId, triggerSource, runId }) {
    const reply = await send('workflow:executePlatformQuestionSearch', {
      brand_id: brandId,
      platform_codes: args.platform_codes ?? null,
      question_ids: args.question_ids ?? null,
      question_platform_pairs: args.question_platform_pairs ?? null,
      origin_run_id: runId ?? null,
      triggerSource,
    })
    if (fieldsOf(reply).succeeded === 0) throw new FailureReport(JSON.stringify(reply))
    return JSON.stringify(reply)
  },
  describeFailure,
})
