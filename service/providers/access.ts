// Combines the providers' presets with the keys and overrides in the user's settings.

import { z } from 'zod'
import { parseJson } from '../../common/parse-json'
import type { SettingValues } from '../settings'
import type { Endpoint } from './model-request'
import { type ChatTraits, PROVIDERS, type Provider, THINKING_DISABLED } from './providers'

/** Both fields are absent while nothing is set. `problem` names the mistyped entry, never its value. */
export interface Access<T> {
  endpoint?: T
  problem?: string
}

export interface ChatEndpoint extends Endpoint {
  /** The provider whose key pays. Absent for an endpoint of the user's own. */
  provider?: Provider
  traits: ChatTraits
  seesImages: boolean
}

export const keySetting = ({ code }: Provider) => `${code.toUpperCase()}_KEY`

export function searchAccess(values: SettingValues, provider: Provider): Access<Endpoint> {
  const prefix = provider.code.toUpperCase()
  const entries = readEntries(values, prefix, provider.retired)
  if (!entries.key) return {}
  const { url = provider.url, model = provider.searchModel } = entries
  return checked(prefix, { ...entries, url, model })
}

/** The provider's plain chat. The user's options for this provider belong to its search and are left out. */
export function providerChatAccess(values: SettingValues, provider: Provider): Access<ChatEndpoint> {
  const { endpoint, problem } = searchAccess(values, provider)
  if (!endpoint) return { problem }
  const { searchModel, chatModel, chatOptions = {}, chatTraits } = provider
  const model = endpoint.model === searchModel ? chatModel : endpoint.model
  return {
    endpoint: { ...endpoint, model, options: chatOptions, provider, traits: chatTraits, seesImages: false },
  }
}

export function agentAccess(values: SettingValues): Access<ChatEndpoint> {
  const { endpoint, problem } = chatAccess(values, 'AGENT')
  return { endpoint: endpoint && { ...endpoint, seesImages: values.AGENT_VISION === 'on' }, problem }
}

/** Returns neither an endpoint nor a problem when the built-in analysis is to be used. */
export function analysisAccess(values: SettingValues): Access<ChatEndpoint> {
  // A user who sets an analysis address without a key has not agreed to send answers to a provider.
  if (values.ANALYSIS === 'local' || (values.ANALYSIS_URL && !values.ANALYSIS_KEY)) return {}
  return chatAccess(values, 'ANALYSIS')
}

/** The user's own endpoint if one is set, otherwise the plain chat of the first provider that has a key. */
function chatAccess(values: SettingValues, prefix: string): Access<ChatEndpoint> {
  const entries = readEntries(values, prefix)
  if (entries.url || entries.key) {
    const { endpoint, problem } = checked(prefix, entries)
    return {
      endpoint: endpoint && { ...endpoint, traits: guessTraits(endpoint), seesImages: false },
      problem,
    }
  }
  const chat = PROVIDERS.map(provider => providerChatAccess(values, provider).endpoint).find(Boolean)
  if (!chat) return {}
  const { url, key, model, options } = chat
  const { endpoint, problem } = checked(prefix, { ...entries, url, key, model: entries.model ?? model })
  return {
    endpoint: endpoint && { ...chat, ...endpoint, options: { ...options, ...endpoint.options } },
    problem,
  }
}

/** An endpoint of the user's own often belongs to a known provider. Otherwise the most common form is assumed. */
function guessTraits({ url }: Endpoint): ChatTraits {
  const provider = PROVIDERS.find(preset => new URL(preset.url).host === new URL(url).host)
  return provider?.chatTraits ?? { thinkingOff: THINKING_DISABLED }
}

interface Entries {
  url?: string
  model?: string
  key?: string
  optionsJson?: string
}

function readEntries(values: SettingValues, prefix: string, retired: string[] = []): Entries {
  const current = (value?: string) => (value && retired.includes(value) ? undefined : value)
  return {
    url: current(values[`${prefix}_URL`]?.replace(/(\/chat\/completions)?\/*$/, '')),
    model: current(values[`${prefix}_MODEL`]),
    key: values[`${prefix}_KEY`],
    optionsJson: values[`${prefix}_OPTIONS`],
  }
}

const optionsSchema = z.record(z.string(), z.unknown())

function checked(prefix: string, { url, model, key, optionsJson = '{}' }: Entries): Access<Endpoint> {
  const problem = (field: string, text: string) => ({ problem: `设置文件里的 ${prefix}_${field} ${text}` })
  if (!url || !model || !key) return problem(url ? (model ? 'KEY' : 'MODEL') : 'URL', '还没有填写')
  if (!/^https?:\/\/[^/@]+(\/|$)/i.test(url) || !URL.canParse(url)) return problem('URL', '不是有效的网址')
  if (!/^[!-~]+$/.test(key)) return problem('KEY', '含有密钥里不会出现的字符')
  const options = optionsSchema.safeParse(parseJson(optionsJson)).data
  return options ? { endpoint: { url, model, key, options } } : problem('OPTIONS', '不是有效的 JSON')
}
