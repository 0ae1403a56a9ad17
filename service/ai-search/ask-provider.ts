import { CUT_OFF, FILTERED } from '../../common/finish-reasons'
import { hasLeakedCalls } from '../providers/leaked-calls'
import { type Endpoint, ModelError } from '../providers/model-request'
import type { Provider } from '../providers/providers'
import type { Sender } from '../providers/request-queue'
import { askPlainChat } from '../providers/search-adapters'

const FINISHED = ['stop', 'normal', 'end_turn', 'stop_sequence', 'completed']

/**
 * Returns the provider's searched answer with its sources. Anything but a finished answer throws, because it
 * would otherwise be counted as an answer that doesn't name the brand.
 */
export async function askProvider(provider: Provider, endpoint: Endpoint, query: string, sender: Sender) {
  const { text, sources, finishReason } = await provider.search(endpoint, query, sender).catch(error => {
    // An address of the user's own may be a gateway that offers only the OpenAI-compatible interface.
    const isGateway = error instanceof ModelError && error.status === 404 && endpoint.url !== provider.url
    if (!isGateway) throw error
    return askPlainChat(endpoint, query, sender)
  })
  const reason = finishReason || 'stop'
  if (FILTERED.includes(reason)) throw new ModelError('filtered', '拒绝回答这个问题（内容审核）')
  if (CUT_OFF.includes(reason)) throw new ModelError('unfinished', '的回答达到长度上限，没有写完')
  if (!FINISHED.includes(reason)) throw new ModelError('unfinished', `没有给出完整的回答（${reason}）`)
  if (hasLeakedCalls(text)) throw new ModelError('unfinished', '没有给出完整的回答')
  const answer = text.trim()
  if (!answer) throw new ModelError('unfinished', '返回答案正文为空')
  return { answer, sources }
}
