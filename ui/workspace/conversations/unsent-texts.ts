import type { AgentAddress } from '../../chat/stream/worker-request'
import { unsentInputOf } from '../../unsent-input'

/**
 * The draft in the composer, the message on its way to the agent, and messages that could not be sent and that no
 * composer has shown again yet.
 */
type Kind = 'draft' | 'outgoing' | 'unsent'

const keyOf = ({ brandId }: AgentAddress, kind: Kind) => `${brandId}.${kind}-message`
const read = (agent: AgentAddress, kind: Kind) =>
  unsentInputOf(agent.accountId).get<string>(keyOf(agent, kind))
const store = (agent: AgentAddress, kind: Kind, text: string | undefined) =>
  unsentInputOf(agent.accountId).set(keyOf(agent, kind), text || undefined)

/** Joins the texts in the draft, which the composer replaces once it shows them. */
function moveToDraft(agent: AgentAddress, ...kinds: Kind[]) {
  const text = kinds
    .map(kind => read(agent, kind))
    .filter(Boolean)
    .join('\n')
  for (const kind of kinds) store(agent, kind, undefined)
  store(agent, 'draft', text)
  return text || null
}

/** What an account has typed for a brand and not sent, for the next time that it opens the brand. */
export const unsentTexts = {
  /** Adds a message that could not be sent. */
  add(agent: AgentAddress, text: string) {
    if (read(agent, 'draft')?.includes(text)) return
    const earlier = read(agent, 'unsent')
    store(agent, 'unsent', earlier ? `${earlier}\n${text}` : text)
  },
  /** Replaces what is known of the text in the composer. */
  setDraft: (agent: AgentAddress, text: string) => store(agent, 'draft', text),
  /** Keeps a message until the agent has it, in case the application ends before. */
  setOutgoing(agent: AgentAddress, text: string) {
    store(agent, 'outgoing', text)
    if (read(agent, 'draft') === text) store(agent, 'draft', undefined)
    unsentInputOf(agent.accountId).flush()
  },
  /** Forgets the outgoing message. Returns false if a new composer has taken it in the meantime. */
  endOutgoing(agent: AgentAddress, text: string) {
    const outgoing = read(agent, 'outgoing')
    if (outgoing === text) store(agent, 'outgoing', undefined)
    unsentInputOf(agent.accountId).flush()
    return outgoing !== undefined
  },
  /** Returns the messages that could not be sent, for the composer in view. */
  takeReturned(agent: AgentAddress) {
    const returned = read(agent, 'unsent')
    moveToDraft(agent, 'unsent', 'draft')
    return returned
  },
  /** Returns all of it, for a new composer. */
  takeAll: (agent: AgentAddress) => moveToDraft(agent, 'unsent', 'outgoing', 'draft'),
}
