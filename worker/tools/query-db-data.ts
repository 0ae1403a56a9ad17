import { z } from 'zod'
import { queryFilterSchema, READ_DOMAINS, type ReadDomain } from '../../common/agent/domain-methods'
import { BRAND_FIGURES } from '../../common/brand-figures'
import { defineTool } from './define-tool'

const CONTENTS: Record<ReadDomain, string> = {
  brand_identity: '品牌资料：名称、别名、关键词、官网、行业、启用的 AI 平台、分析状态',
  brand_products: '产品列表',
  brand_competitors: '竞品列表',
  brand_questions: '问题矩阵，含每个问题的 id',
  opportunities: '机会与风险列表',
  brand_index_overview: `品牌指数总览（${BRAND_FIGURES.map(({ name }) => name).join('、')}）及每日趋势`,
  brand_index_competitor_compare: '品牌与竞品的指数对比',
  brand_mention_records:
    '提到品牌的回答的列表；filter.mentionType 也能列出没有提到的（分页，默认 20 条，最多 50 条）',
  answer_detail: '一条已保存的回答的全文，必须给出 filter.answerId',
  emotion_overview: '情感总览：正面、中性、负面的占比和情感得分',
  emotion_trend: '情感的每日趋势',
  emotion_keyword_cloud: '正面和负面关键词，各取权重最高的 50 个',
  emotion_platform_compare: '各 AI 平台的情感对比',
  emotion_competitor_rank: '品牌与竞品的情感对比，本品牌总在最前，顺序不是名次',
  emotion_answers: '某一类情感的回答案例，必须给出 filter.emotionCategory（分页，默认 10 条，最多 30 条）',
  preference_overview: 'AI 信源总览',
  preference_source_distribution: '信源类型分布',
  preference_website_rank: '被引用网站的排名（分页，默认 20 条，最多 50 条）',
  article_publishes: '文章发布记录及被引用次数，可用 filter.sortBy 排序（分页，默认 20 条，最多 50 条）',
}

export const queryDbData = defineTool({
  name: 'query_db_data',
  description: `读取当前品牌在数据库中的一个数据域，以 JSON 返回。只读；写入请用 sync_domain_data。domain 的取值：
${READ_DOMAINS.map(domain => `- ${domain}：${CONTENTS[domain]}`).join('\n')}
前五个数据域不使用 filter。brand_index_*、brand_mention_records、emotion_* 和 preference_* 按时间（默认最近 30 天）和平台筛选，除 emotion_* 外还按 questionType 筛选。较长的每日序列会被等间隔抽样到最多 30 个点，除 answer_detail 外，超过 500 个字符的文本会被截断。`,
  schema: z.object({
    domain: z.enum(READ_DOMAINS).describe('要读取的数据域'),
    filter: queryFilterSchema.nullish().describe('筛选和分页条件，每一项都可以省略'),
  }),
  call: async (args, { send, brandId }) => JSON.stringify(await send('queryDbData', { ...args, brandId })),
  describeFailure: message => `查询失败: ${message}`,
})
