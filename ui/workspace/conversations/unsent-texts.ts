import type { AgentAddress } from '../../chat/stream/worker-request'

const returnedKey = ({ accountId, brandId }: AgentAddress) => `velmora_unsent_text:${accountId}:${brandId}`
const draftKey = ({ accountId, brandId }: AgentAddress) => `velmora_draft_text:${accountId}:${brandId}`
const outgoingKey = ({ accountId, brandId }: AgentAddress) => `velmora_outgoing_text:${accountId}:${brandId}`

/** The texts for which local storage has no room, such as a message with a whole file in it. */
const oversized = new Map<string, string>()

/** What an account has typed for a brand and not sent, for the next time that it opens the brand. */
export const unsentTexts = {
  /** Adds a message that could not be sent and that no composer has shown again yet. */
  add(agent: AgentAddress, text: string) {
    const earlier = take(returnedKey(agent))
    store(returnedKey(agent), earlier ? `${earlier}\n${text}` : text)
  },
  /** Replaces what is known of the text in the composer. */
  setDraft(agent: AgentAddress, text: string) {
    if (text) store(draftKey(agent), text)
    else take(draftKey(agent))
  },
  /** Keeps a message until the agent has it, in case the application ends before. */
  setOutgoing: (agent: AgentAddress, text: string) => store(outgoingKey(agent), text),
  /** Forgets the outgoing message. Returns false if a new composer has taken it in the meantime. */
  endOutgoing(agent: AgentAddress, text: string) {
    const outgoing = read(outgoingKey(agent))
    if (outgoing === text) take(outgoingKey(agent))
    return outgoing !== null
  },
  takeReturned: (agent: AgentAddress) => take(returnedKey(agent)),
  /** Returns all of it, for a new composer. */
  takeAll: (agent: AgentAddress) =>
    [returnedKey, outgoingKey, draftKey]
      .map(key => take(key(agent)))
      .filter(Boolean)
      .join('\n') || null,
}

function store(key: string, text: string) {
  oversized.delete(key)
  try {
    localStorage.setItem(key, text)
  } catch (error) {
    console.warn('An unsent text is kept only until the page closes:', error)
    oversized.set(key, text)
  }
}

const read = (key: string) => oversized.get(key) ?? localStorage.getItem(key)

function take(key: string) {
  const text = read(key)
  oversized.delete(key)
  localStorage.removeItem(key)
  return text
}
