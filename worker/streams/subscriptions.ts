import { fieldsOf } from '../../common/unknown-values'

export type Channel = 'values' | 'updates' | 'messages' | 'tools' | 'input' | 'lifecycle'

interface Filter {
  channels: string[]
  /** Namespace prefixes. An empty list matches every namespace. */
  namespaces: string[][]
  /** How many segments below a prefix still match. */
  depth: number
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const textsOf = (value: unknown) => listOf(value).filter(member => typeof member === 'string')

const matches = ({ namespaces, depth }: Filter, namespace: string[]) =>
  namespaces.length === 0 ||
  namespaces.some(
    prefix =>
      namespace.length - prefix.length <= depth &&
      prefix.every((segment, index) => segment === namespace[index]),
  )

/** The events that one stream has asked for. */
export class Subscriptions {
  readonly #filters = new Map<string, Filter>()
  readonly #streamId: string

  constructor(streamId: string) {
    this.#streamId = streamId
  }

  /** Adds the filter that the window's parameters describe and returns its id. */
  add(params: unknown): string {
    const { subscriptionId, channels, namespaces, depth } = fieldsOf(params)
    const id = typeof subscriptionId === 'string' && subscriptionId ? subscriptionId : this.#unusedId()
    this.#filters.set(id, {
      channels: textsOf(channels),
      namespaces: listOf(namespaces).filter(Array.isArray).map(textsOf),
      depth: typeof depth === 'number' ? depth : Number.POSITIVE_INFINITY,
    })
    return id
  }

  remove(id: string): boolean {
    return this.#filters.delete(id)
  }

  clear() {
    this.#filters.clear()
  }

  wants(channel: Channel, namespace: string[] = []): boolean {
    return [...this.#filters.values()].some(
      filter => filter.channels.includes(channel) && matches(filter, namespace),
    )
  }

  #unusedId() {
    let number = this.#filters.size + 1
    while (this.#filters.has(`${this.#streamId}:sub-${number}`)) number++
    return `${this.#streamId}:sub-${number}`
  }
}
