import { AI_PLATFORMS, type AiPlatformCode, type Platform } from '../../common/ai-platforms'
import {
  askPlainChat,
  type SearchAdapter,
  searchDeepSeek,
  searchDoubao,
  searchErnie,
  searchKimi,
  searchQwen,
} from './search-adapters'

/** How a provider's plain chat differs from the common form. Whatever is absent follows that form. */
export interface ChatTraits {
  /** The request fields that switch thinking off. */
  thinkingOff?: Record<string, unknown>
  /**
   * What to do with the reasoning of earlier answers. "required": once a request offers tools, a thinking model refuses
   * it unless every earlier answer has its reasoning. "unwanted": the field is unknown or ignored.
   */
  reasoning?: 'required' | 'unwanted'
  /** What stands for the reasoning of an answer without a word of it, where an empty one counts as missing. */
  emptyReasoning?: string
  /** The lowest temperature that is accepted, or "none" where every temperature is refused. */
  lowestTemperature?: number | 'none'
  /** Whether `response_format` can ask for a JSON object. */
  hasJsonMode?: boolean
}

interface Preset {
  /** The base address of the OpenAI-compatible interface. The search adapter derives its own from it. */
  url: string
  /** Where the user obtains a key. */
  keyPage: string
  searchModel: string
  search: SearchAdapter
  chatModel: string
  chatOptions?: Record<string, unknown>
  chatTraits: ChatTraits
  /** Addresses and models that earlier settings files suggested and that no longer exist. They are ignored. */
  retired?: string[]
}

export interface Provider extends Platform, Preset {
  code: AiPlatformCode
}

export const THINKING_DISABLED = { thinking: { type: 'disabled' } }

/** The order also decides whose key pays for the agent and the analysis. */
const presets: Record<AiPlatformCode, Preset> = {
  deepseek: {
    url: 'https://api.deepseek.com',
    keyPage: 'https://platform.deepseek.com/api_keys',
    searchModel: 'deepseek-flash',
    search: searchDeepSeek,
    chatModel: 'deepseek-flash',
    chatTraits: { thinkingOff: THINKING_DISABLED, reasoning: 'required', hasJsonMode: true },
    retired: ['deepseek-chat'],
  },
  wenxin: {
    url: 'https://qianfan.baidubce.com/v2',
    keyPage: 'https://console.bce.baidu.com/iam/#/iam/apikey/list',
    searchModel: 'ernie-4.5-turbo-128k',
    search: searchErnie,
    chatModel: 'ernie-4.5-turbo-128k',
    chatTraits: { reasoning: 'unwanted', lowestTemperature: 0.01, hasJsonMode: true },
  },
  qwen: {
    url: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    keyPage: 'https://bailian.console.aliyun.com/?tab=model#/api-key',
    searchModel: 'qwen-plus',
    search: searchQwen,
    chatModel: 'qwen-plus',
    chatOptions: { enable_thinking: false },
    chatTraits: { thinkingOff: { enable_thinking: false }, reasoning: 'unwanted', hasJsonMode: true },
  },
  doubao: {
    url: 'https://ark.cn-beijing.volces.com/api/v3',
    keyPage: 'https://console.volcengine.com/ark/region:ark+cn-beijing/apiKey',
    searchModel: 'doubao-seed-2-0-pro-260215',
    search: searchDoubao,
    chatModel: 'doubao-seed-2-0-pro-260215',
    chatTraits: { thinkingOff: THINKING_DISABLED, hasJsonMode: true },
  },
  kimi: {
    url: 'https://api.moonshot.cn/v1',
    keyPage: 'https://platform.moonshot.cn/console/api-keys',
    searchModel: 'kimi-k2.6',
    search: searchKimi,
    chatModel: 'kimi-k2.6',
    chatTraits: {
      thinkingOff: THINKING_DISABLED,
      reasoning: 'required',
      emptyReasoning: ' ',
      lowestTemperature: 'none',
      hasJsonMode: true,
    },
    retired: ['kimi-latest'],
  },
  yuanbao: {
    url: 'https://tokenhub.tencentmaas.com/v1',
    keyPage: 'https://console.cloud.tencent.com/tokenhub',
    searchModel: 'hy3',
    search: askPlainChat,
    chatModel: 'hy3',
    chatTraits: { thinkingOff: THINKING_DISABLED, reasoning: 'required' },
    retired: ['https://api.hunyuan.cloud.tencent.com/v1', 'hunyuan-turbos-latest'],
  },
}

export const PROVIDERS: Provider[] = Object.entries(presets).map(([code, preset]) => ({
  ...AI_PLATFORMS.find(platform => platform.code === code)!,
  ...preset,
}))

export const findProvider = (code: string) => PROVIDERS.find(provider => provider.code === code)

/** Returns the field for a wanted temperature, as near to it as the model allows. */
export function plainTemperature(wanted: number | null | undefined, { lowestTemperature = 0 }: ChatTraits) {
  if (typeof wanted !== 'number' || lowestTemperature === 'none') return {}
  return { temperature: Math.max(wanted, lowestTemperature) }
}
