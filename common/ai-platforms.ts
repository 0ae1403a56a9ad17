interface Platform {
  code: string
  name: string
  /** What users and records also call it. */
  otherNames: string[]
  /** Whether the agent may ask it single questions. It is told not to use a retired platform. */
  agentSearch: 'supported' | 'retired' | 'none'
}

/**
 * The AI platforms that every installation has from its first start, in display order. The agent turns to the supported
 * ones in the same order.
 */
export const AI_PLATFORMS = [
  { code: 'deepseek', name: 'DeepSeek', otherNames: ['深度求索'], agentSearch: 'supported' },
  { code: 'doubao', name: '豆包', otherNames: ['字节豆包'], agentSearch: 'supported' },
  { code: 'qwen', name: '通义千问', otherNames: ['千问', '阿里千问'], agentSearch: 'supported' },
  { code: 'kimi', name: 'Kimi', otherNames: ['月之暗面', 'Moonshot'], agentSearch: 'retired' },
  { code: 'yuanbao', name: '腾讯元宝', otherNames: ['元宝'], agentSearch: 'supported' },
  { code: 'wenxin', name: '文心一言', otherNames: ['文心', 'yiyan'], agentSearch: 'none' },
] as const satisfies Platform[]

export type AiPlatformCode = (typeof AI_PLATFORMS)[number]['code']

/** Lists the codes as the agent's instructions name them. */
export const searchCodes = (wanted: Platform['agentSearch']) =>
  AI_PLATFORMS.filter(({ agentSearch }) => agentSearch === wanted)
    .map(({ code }) => `"${code}"`)
    .join('、')
