// Stands in for a model while the user has no key: a few fixed rules that drive the agent's real tools.

import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { parseJson } from '../../common/parse-json'
import { PRACTICE_BRAND } from '../../common/practice'
import type { Completion } from '../providers/chat-completion'
import { type ChatRequest, type Message, textOf } from '../proxy/plain-request'

const competitors = [
  { name: '砚光', description: '虚构的台灯品牌，练习用' },
  { name: '朗书', description: '虚构的台灯品牌，练习用' },
]
const questions = [
  { question_content: '小学生写作业用什么台灯好？', question_type: 0 },
  { question_content: '砚光和禾烛哪个好？', question_type: 1 },
  { question_content: '禾烛台灯怎么样？', question_type: 2 },
]

const NEXT_STEPS = `1. 在下面的输入框里发送「开始跟踪」，提问大约需要一分钟。
2. 练习平台要求登录时，点击「立即接管」，用您的 Sorvent 账户名和密码登录，再点击「交还 Agent」。`

const STORED = `已为练习品牌「${PRACTICE_BRAND}」保存了竞品${competitors.map(({ name }) => `「${name}」`).join('')}和三个问题：

${questions.map(({ question_content }) => `- ${question_content}`).join('\n')}

您可以在「品牌配置」中查看和修改它们。首次追踪不用等定时任务，现在就可以开始：

${NEXT_STEPS}`

const ABILITIES = `我只会做两件事：为「${PRACTICE_BRAND}」准备竞品和问题，以及在练习平台上跟踪这些问题。要开始跟踪：

${NEXT_STEPS}`

const TASKS =
  '我不会创建定时任务。您可以在右侧的「定时任务」中使用内置的任务：打开或暂停它们，或者点击铅笔，修改提示词和执行周期。'

const WHERE_FIGURES =
  '提问后，回答会在后台自动分析，通常不到一分钟。分析的进度和数据都在右侧的「AI 洞察」「AI 信源」和「AI 情感」中。\n\n接下来可以到「知识库」导入一份文档，或者新建文档写一篇文章，再点击「发布」。'

const FIGURES = ['brand_index_overview', 'emotion_overview']

const SEARCH_TOOL = 'execute_platform_question_search'
/** Prompts that mention "跟踪数据" ask for a report, not for the tracking. */
const asksForTracking = /问答搜索|[跟追]踪(?!数据)/

type Step = string | { name: string; args: object }[]

/** Begins to store the competitors and questions. */
const PREPARATION: Step = [{ name: 'query_db_data', args: { domain: 'brand_questions' } }]

/** Returns nothing for titles and the knowledge search, whose callers manage without a model. */
export function practiceCompletion(request: ChatRequest, keysUrl: string): Completion | undefined {
  if (request.velmora_usage_source === 'title_generation' || request.response_format) return
  const step = nextStep(request.messages)
  const notice = `> 我是练习模型，只按固定规则回复，并不理解您的话。要使用真正的模型，请在[账户页面](${keysUrl})填入任意一个 AI 平台的密钥。`
  const message =
    typeof step === 'string'
      ? { content: `${step}\n\n${notice}` }
      : {
          content: '',
          tool_calls: step.map(({ name, args }) => ({
            id: `call_${randomUUID()}`,
            type: 'function',
            function: { name, arguments: JSON.stringify(args) },
          })),
        }
  const finish_reason = message.tool_calls ? 'tool_calls' : 'stop'
  return {
    object: 'chat.completion',
    model: 'practice',
    choices: [{ index: 0, message: { role: 'assistant', ...message }, finish_reason }],
  }
}

function nextStep(messages: Message[]): Step {
  const lastTurn = messages.findLastIndex(({ role }) => role !== 'tool')
  const results = messages.slice(lastTurn + 1).map(message => textOf(message))
  switch (messages[lastTurn]?.tool_calls?.[0]?.function.name) {
    case 'query_db_data':
      if (results.length === FIGURES.length) return figuresReport(results)
      // A later conversation must not add the questions a second time.
      if (results[0]?.includes('question_content')) return askForFigures()
      return [
        { name: 'sync_domain_data', args: { domain: 'brand_competitors', data: { competitors } } },
        // The newest question is asked first, and the first dashboard needs the answer to the recommendation.
        {
          name: 'sync_domain_data',
          args: { domain: 'scenario_questions', data: { questions: questions.toReversed() } },
        },
      ]
    case 'sync_domain_data': {
      const failed = results.find(result => !readResult(result).success)
      return failed ? `练习数据没有保存成功：${failed}\n\n请新建一个对话再试一次。` : STORED
    }
    case SEARCH_TOOL:
      // A brand that was renamed to the practice brand's name has none yet.
      if (results[0]?.includes('没有配置问题')) return PREPARATION
      return searchReport(results[0] ?? '')
  }
  const asked = messages.filter(({ role }) => role === 'user').map(message => textOf(message))
  const question = asked.at(-1) ?? ''
  if (question.includes('定时任务')) return TASKS
  if (asksForTracking.test(question)) return [{ name: SEARCH_TOOL, args: {} }]
  return asked.length === 1 ? PREPARATION : askForFigures()
}

const resultSchema = z
  .object({
    success: z.boolean(),
    error: z.string(),
    summary: z.string(),
    succeeded: z.number(),
    skippedPlatforms: z.string().array(),
  })
  .partial()
const readResult = (text: string) => resultSchema.safeParse(parseJson(text)).data ?? {}

const askForFigures = () => FIGURES.map(domain => ({ name: 'query_db_data', args: { domain } }))

const figuresSchema = z.object({
  ai_conversation_count: z.number(),
  brand_mention_rate: z.number(),
  top_mind_rate: z.number(),
  emotional_score: z.number(),
  conversation_total_count: z.number(),
})

function figuresReport(results: string[]) {
  const { data } = figuresSchema.safeParse(Object.assign({}, ...results.map(result => parseJson(result))))
  if (!data?.conversation_total_count) return ABILITIES
  return `「${PRACTICE_BRAND}」最近 30 天的数据：

- AI 平台的回答：${data.conversation_total_count} 条，其中推荐类 ${data.ai_conversation_count} 条
- 推荐类回答的品牌提及率：${data.brand_mention_rate}%，首位推荐率：${data.top_mind_rate}%
- 情感评分：${data.emotional_score} / 10

右侧的「AI 洞察」「AI 情感」和「AI 信源」有全部数据和每条回答的原文。要再提问一次，请发送「开始跟踪」。`
}

function searchReport(result: string) {
  const {
    error = result,
    summary = `跟踪没有完成：${error}`,
    succeeded,
    skippedPlatforms,
  } = readResult(result)
  if (!succeeded && skippedPlatforms?.length)
    return `练习平台还没有登录，所以这次没有提问。请再试一次：\n\n${NEXT_STEPS}`
  return `${summary}\n\n${succeeded ? WHERE_FIGURES : `这次没有得到回答。请按下面的步骤再试一次：\n\n${NEXT_STEPS}`}`
}
