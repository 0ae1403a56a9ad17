import { z } from 'zod'
import {
  type BrowserWait,
  effectiveWaitMs,
  findWaitValueFault,
  MAX_WAIT_MS,
  MIN_WAIT_MS,
  WAIT_CONDITIONS,
} from '../../common/agent/browser-wait'
import type { DomainMethod, DomainPayload, ScreenshotReply } from '../../common/agent/domain-methods'
import { defineTool } from './define-tool'

/** Leaves time for the reply of a wait that used all of its own time. */
const REPLY_MARGIN_MS = 2000

const formatToolError = (message: string) => JSON.stringify({ error: true, message })

/** Defines a tool that sends its arguments to the main process and returns the reply as JSON. */
function browserTool<Method extends DomainMethod>(
  method: Method,
  definition: {
    name: string
    description: string
    schema: z.ZodObject & z.ZodType<Omit<DomainPayload<Method>, 'brandId'>>
  },
) {
  return defineTool({
    ...definition,
    call: async (args, { send, brandId, triggerSource }) =>
      JSON.stringify(await send(method, { ...args, brandId, triggerSource } as DomainPayload<Method>)),
    describeFailure: formatToolError,
  })
}

const noArguments = z.object({})
const ref = z.coerce.string().describe('browser_snapshot 返回的元素编号，数字字符串，如 "12"')

const navigate = browserTool('browserNavigate', {
  name: 'browser_navigate',
  description:
    '用内置浏览器打开指定的 URL。目标平台需要登录时，应识别出登录页，并用 browser_takeover 请用户接管。',
  schema: z.object({ url: z.string().describe('完整的网址，以 http:// 或 https:// 开头') }),
})

const snapshot = browserTool('browserSnapshot', {
  name: 'browser_snapshot',
  description:
    '获取当前页面的结构化快照（PageSnapshot）：可见文本、带编号（ref）和坐标的可交互元素列表、滚动位置、内嵌框架（frames）。框架里的元素不在列表中；框架含密码框（hasPasswordField）说明需要登录，请用 browser_takeover 请用户接管。用于理解页面并规划下一步操作。每次快照都会重新编号，请只使用最新一次的编号。',
  schema: noArguments,
})

const click = browserTool('browserClick', {
  name: 'browser_click',
  description: '点击页面上的一个元素，元素由 browser_snapshot 返回的 ref 编号指定。',
  schema: z.object({ ref }),
})

const type = browserTool('browserType', {
  name: 'browser_type',
  description:
    '在 ref 指定的输入框中输入文本。默认先清空输入框再输入（replace）；mode 为 insert 时保留原有内容，在光标处插入。',
  schema: z.object({
    ref,
    text: z.string().describe('要输入的文本，最多 10000 个字符'),
    mode: z.enum(['insert', 'replace']).default('replace').describe('replace 先清空；insert 在光标处插入'),
  }),
})

const scroll = browserTool('browserScroll', {
  name: 'browser_scroll',
  description: '滚动页面，用于查看视口之外的内容或触发懒加载。滚动量以像素计，默认 500。',
  schema: z.object({
    direction: z.enum(['up', 'down']).describe('滚动方向'),
    amount: z.number().min(50).max(2000).default(500).describe('滚动的像素数'),
  }),
})

const wait = defineTool({
  name: 'browser_wait',
  description: `等待某个条件成立，或固定休眠一段时间。condition 的取值：
- time：硬性休眠，例如等待短信验证码送达或风控冷却结束。value 填毫秒数的字符串（推荐写法），如 "2000"。
- load：等待主页面就绪，不需要 value。
- networkidle：等待网络静默，不需要 value。
- selector：等待某个元素出现，value 填 CSS 选择器。
- text：等待某段文字出现，value 填这段文字。
timeout 是等待的上限，默认 5000 毫秒，范围 1000 到 60000；time 没有给出 value 时，timeout 就是休眠的时长。`,
  schema: z
    .object({
      condition: z.enum(WAIT_CONDITIONS).describe('等待的条件'),
      value: z.string().optional().describe('毫秒数（time）、CSS 选择器（selector）或文字（text）'),
      timeout: z.number().min(MIN_WAIT_MS).max(MAX_WAIT_MS).optional().describe('等待上限，毫秒，默认 5000'),
    })
    .superRefine((args, context) => {
      const fault = findWaitValueFault(args)
      const example = args.condition === 'time' ? '（如 "2000"）' : ''
      if (fault) context.addIssue({ code: 'custom', path: ['value'], message: fault + example })
    }),
  async call(args, { send, brandId, triggerSource }) {
    const { condition } = args
    const timeout = effectiveWaitMs(args)
    const value = condition === 'time' ? undefined : args.value
    const result = await send<WaitReply>(
      'browserWait',
      { condition, value, timeout, brandId, triggerSource },
      { timeoutMs: timeout + REPLY_MARGIN_MS },
    )
    return JSON.stringify(describeWait({ condition, value, timeout }, result))
  },
  describeFailure: formatToolError,
})

interface WaitReply {
  success: boolean
  error?: string
  warning?: string
}

function describeWait({ condition, value, timeout }: BrowserWait, { success, error, warning }: WaitReply) {
  const wanted = value ? `[${condition}: "${value}"]` : `[${condition}]`
  if (!success && condition === 'networkidle')
    return {
      success: true,
      warning: `已等待 ${timeout}ms，网络未完全静默（通常主业务接口已就绪），放行后续操作`,
    }
  if (!success)
    return { success, error: `等待超时（${timeout}ms）：${error || `未能在时限内满足条件 ${wanted}`}。` }
  if (condition === 'time') return { success, message: `已成功等待 ${timeout}ms` }
  return { success, message: warning ? `等待完成（提示: ${warning}）` : `条件已满足 ${wanted}` }
}

const extract = defineTool({
  name: 'browser_extract',
  description: '提取当前页面的正文，以 Markdown 返回。用于收集信息和阅读页面内容。',
  schema: noArguments,
  async call(_, { send, brandId, triggerSource }) {
    const { html, ...page } = await send<{ html?: string }>('browserExtract', { brandId, triggerSource })
    return JSON.stringify(page)
  },
  describeFailure: formatToolError,
})

const evaluate = browserTool('browserEvaluate', {
  name: 'browser_evaluate',
  description:
    '在页面中执行一个只读函数，并返回序列化为 JSON 的结果。用于获取 browser_extract 和 browser_snapshot 给不出的数据：head 中的元信息（title、meta、canonical、Open Graph、JSON-LD）、H1 和 H2 大纲、robots.txt 和 sitemap.xml 的文本。脚本不得修改文档，不得发起网络请求，也不得跳转页面。',
  schema: z.object({
    expression: z
      .string()
      .min(1)
      .max(12_000)
      .describe('一个无参数的同步函数，如 () => document.title；结果超过 20480 个字符时会被截断'),
  }),
})

const takeover = browserTool('browserTakeover', {
  name: 'browser_takeover',
  description:
    '请用户接管浏览器。遇到登录页、验证码或支付确认等必须由人完成的操作时使用。调用后会一直等到用户交还控制权，返回用户操作之后页面的 URL 和标题。',
  schema: z.object({ reason: z.string().describe('显示给用户的原因，说明需要用户做什么，最多 200 个字符') }),
})

const status = browserTool('browserStatus', {
  name: 'browser_status',
  description:
    '查询浏览器是否已打开、当前的 URL 和标题，以及由谁控制。请在开始浏览器操作之前、以及耗时较长的操作之后调用。',
  schema: noArguments,
})

const pressKey = browserTool('browserPressKey', {
  name: 'browser_press_key',
  description:
    '模拟一次按键。点击无法触发交互时使用，例如按 Enter 提交搜索。给出 ref 时，先让该元素获得焦点再按键。',
  schema: z.object({
    key: z.string().describe('键名，如 Enter、Tab、Escape、ArrowDown、ArrowUp'),
    ref: ref.optional(),
  }),
})

const screenshot = defineTool({
  name: 'browser_screenshot',
  description:
    '把当前页面截取为 PNG 图片，并直接返回图片本身，供具备视觉能力的模型查看。只有浏览器处于 Agent 控制状态时才能使用。',
  schema: noArguments,
  async call(_, { send, brandId, triggerSource }) {
    const reply = await send<ScreenshotReply>('browserScreenshot', { brandId, triggerSource })
    if (!reply.success) return `截图失败：${reply.error || '未知错误'}`
    const { screenshot_path: path, screenshot_base64: base64, width, height } = reply
    return [
      {
        type: 'text',
        text: `页面截图已获取：路径 ${path}，尺寸 ${width}x${height}。以下是截图内容，请基于截图进行视觉诊断。`,
      },
      { type: 'image_url', image_url: { url: `data:image/png;base64,${base64}` } },
    ]
  },
  describeFailure: formatToolError,
})

const setViewport = browserTool('browserSetViewport', {
  name: 'browser_set_viewport',
  description:
    '设置逻辑视口，使页面按给定的宽度渲染。诊断失败的工作流时，必须在 browser_navigate 之后、获取快照之前调用，恢复为该工作流第一个 resize 步骤的宽度（例如 430），这样看到的元素和选择器才与工作流自己的运行环境一致。',
  schema: z.object({
    width: z.number().min(320).describe('视口宽度，像素'),
    height: z.number().min(240).optional().describe('视口高度，像素'),
  }),
})

export const browserTools = [
  navigate,
  snapshot,
  click,
  type,
  scroll,
  wait,
  extract,
  evaluate,
  takeover,
  status,
  pressKey,
  screenshot,
  setViewport,
]
