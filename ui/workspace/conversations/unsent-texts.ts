import type { AgentAddress } from '../../chat/stream/worker-request'

const keyOf = ({ accountId, brandId }: AgentAddress) => `velmora_unsent_text:${accountId}:${brandId}`

/** Typed messages that could not be sent and that no composer of their account has shown again yet. */
export const unsentTexts = {
  add(agent: AgentAddress, text: string) {
    const earlier = localStorage.getItem(keyOf(agent))
    localStorage.setItem(keyOf(agent), earlier ? `${earlier}\n${text}` : text)
  },
  take(agent: AgentAddress) {
    const text = localStorage.getItem(keyOf(agent))
    localStorage.removeItem(keyOf(agent))
    return text
  },
}
