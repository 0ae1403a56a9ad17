import type { AgentAddress } from '../../chat/stream/worker-request'

const returnedKey = ({ accountId, brandId }: AgentAddress) => `velmora_unsent_text:${accountId}:${brandId}`
const draftKey = ({ accountId, brandId }: AgentAddress) => `velmora_draft_text:${accountId}:${brandId}`

/** What an account has typed for a brand and not sent, for the next time that it opens the brand. */
export const unsentTexts = {
  /** Adds a message that could not be sent and that no composer has shown again yet. */
  add(agent: AgentAddress, text: string) {
    const earlier = localStorage.getItem(returnedKey(agent))
    localStorage.setItem(returnedKey(agent), earlier ? `${earlier}\n${text}` : text)
  },
  /** Replaces what is known of the text in the composer. */
  setDraft(agent: AgentAddress, text: string) {
    if (text) localStorage.setItem(draftKey(agent), text)
    else localStorage.removeItem(draftKey(agent))
  },
  takeReturned: (agent: AgentAddress) => take(returnedKey(agent)),
  /** Returns all of it, for a new composer. */
  takeAll: (agent: AgentAddress) =>
    [take(returnedKey(agent)), take(draftKey(agent))].filter(Boolean).join('\n') || null,
}

function take(key: string) {
  const text = localStorage.getItem(key)
  localStorage.removeItem(key)
  return text
}
