import type { CronTask } from '../../common/schemas/cron-tasks'

/** The tasks that every brand starts with, in display order. Their times are spread over working hours. */
export const defaultCronTasks = [
  {
    name: 'AI 平台问答跟踪',
    description: '在所有已开启跟踪的 AI 平台上针对提问矩阵中的所有问题执行问答采集',
    prompt: '请加载平台问题搜索技能，执行平台问答搜索任务。',
    cron_expression: '30 10 * * 1,3,5',
    timeout_minutes: 720,
    status: 'active',
  },
  {
    name: '每周品牌诊断',
    description: '每周基于 AI 洞察、情感、信源数据进行品牌健康度诊断并给出优化建议',
    prompt:
      '请基于过去 7 天的 AI 洞察、情感、信源数据，对当前品牌进行健康度诊断，分析品牌认知度、美誉度和竞争力变化，识别品牌存在的风险与机会，并给出针对性的优化建议。',
    cron_expression: '0 14 * * 1',
    timeout_minutes: 30,
    status: 'active',
  },
  {
    name: '每日舆情监测',
    description: '每日基于媒体报道与社交媒体讨论监测品牌舆情动态，输出舆情简报',
    prompt:
      '请基于今日的媒体报道和社交媒体讨论数据，监测当前品牌的舆情动态，汇总主要媒体报道和社交媒体讨论，识别品牌舆情热点和潜在风险，并输出今日舆情简报。',
    cron_expression: '0 15 * * *',
    timeout_minutes: 30,
    status: 'paused',
  },
  {
    name: '每周舆情报告',
    description: '每周基于媒体报道、社交媒体讨论及 AI 平台跟踪数据生成舆情分析报告',
    prompt:
      '请基于本周的媒体报道、社交媒体讨论以及 AI 平台跟踪数据，生成当前品牌的舆情分析报告，包括舆情趋势、热点事件和关键发现，并给出下周舆情关注建议。',
    cron_expression: '30 16 * * 1',
    timeout_minutes: 30,
    status: 'paused',
  },
] as const satisfies Partial<CronTask>[]
