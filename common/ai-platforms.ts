/** The AI platforms that every installation has from its first start, in display order. */
export const AI_PLATFORMS = [
  { code: 'deepseek', name: 'DeepSeek' },
  { code: 'wenxin', name: '文心一言' },
  { code: 'qwen', name: '通义千问' },
  { code: 'doubao', name: '豆包' },
  { code: 'kimi', name: 'Kimi' },
  { code: 'yuanbao', name: '腾讯元宝' },
] as const

export type AiPlatformCode = (typeof AI_PLATFORMS)[number]['code']
