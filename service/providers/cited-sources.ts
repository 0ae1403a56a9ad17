import type { Completion } from './chat-completion'

export interface Source {
  url: string
  title: string
  snippet: string
  published_at: string
}

type Fields = Record<string, unknown> | undefined

/** Chat completions report what was searched under different names, in the reply or in its message. */
const listNames = ['annotations', 'search_results', 'references', 'citations', 'sources']

export function sourcesOfCompletion(completion: Completion): Source[] {
  const { message } = completion.choices[0]
  const holders = [message, completion, message.search_info, completion.search_info] as Fields[]
  return citedSources(holders.flatMap(holder => listNames.flatMap(name => holder?.[name] ?? [])))
}

/** Converts a provider's source records, keeping their order and each web address once. */
export function citedSources(items: unknown[]): Source[] {
  const sources = new Map<string, Source>()
  for (const item of items) {
    const source = toSource(item)
    // The same address may appear bare in one list and with its title in another.
    if (/^https?:\/\//.test(source.url) && !sources.get(source.url)?.title) sources.set(source.url, source)
  }
  return [...sources.values()]
}

function toSource(item: unknown): Source {
  const record = typeof item === 'string' ? { url: item } : (item as Fields)
  const fields = (record?.url_citation as Fields) ?? record
  const first = (...names: string[]) => {
    const found = names.map(name => fields?.[name]).find(value => typeof value === 'string' && value.trim())
    return found ? String(found).trim() : ''
  }
  return {
    url: first('url', 'link'),
    title: first('title', 'name'),
    snippet: first('snippet', 'summary', 'content'),
    published_at: first('published_at', 'publish_time', 'date'),
  }
}
