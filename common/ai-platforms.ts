export interface Platform {
  code: string
  name: string
  /** What users and records also call it. */
  otherNames: string[]
  /** What an answer has that the platform gives through its own interface instead of its web page. */
  gives: keyof typeof GIVEN_ANSWERS
  /** What else the user should know about that interface. */
  note?: string
}

export const GIVEN_ANSWERS = {
  sources: '联网搜索，提供信源',
  search_only: '联网搜索，不提供信源',
  no_search: '不联网搜索，没有信源',
}

/**
 * The AI platforms that the local service can ask, in display order. The agent turns to them in the same order. Each
 * start of the application enters them in its database.
 */
export const AI_PLATFORMS = [
  {
    code: 'deepseek',
    name: 'DeepSeek',
    otherNames: ['深度求索'],
    gives: 'sources',
  },
  {
    code: 'doubao',
    name: '豆包',
    otherNames: ['字节豆包'],
    gives: 'sources',
    note: '需要先在火山方舟控制台开通模型和联网搜索',
  },
  {
    code: 'qwen',
    name: '通义千问',
    otherNames: ['千问', '阿里千问'],
    gives: 'sources',
  },
  {
    code: 'kimi',
    name: 'Kimi',
    otherNames: ['月之暗面', 'Moonshot'],
    gives: 'search_only',
  },
  {
    code: 'yuanbao',
    name: '腾讯元宝',
    otherNames: ['元宝'],
    gives: 'no_search',
    note: '回答只来自模型的记忆，可能和元宝应用里的不同。需要 TokenHub 的密钥，旧的混元密钥不能用',
  },
  {
    code: 'wenxin',
    name: '文心一言',
    otherNames: ['文心', 'yiyan'],
    gives: 'sources',
    note: '是否搜索由模型自己决定，没有搜索的回答不带信源',
  },
] as const satisfies Platform[]

export type AiPlatformCode = (typeof AI_PLATFORMS)[number]['code']

/** The codes as the agent's instructions name them. */
export const SEARCH_PLATFORMS = AI_PLATFORMS.map(({ code }) => `"${code}"`).join('、')
