import { queryOptions } from '@tanstack/react-query'
import type { Opportunity } from '../../common/schemas/opportunities'
import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'

type OpportunityChange = Parameters<typeof desktopAPI.opportunities.update>[1]

/** A brand's opportunities and risks. A failure is shown, reported and thrown. */
export const opportunitiesApi = {
  listByBrand: async (brandId: string) =>
    unwrapIpcResult(await desktopAPI.opportunities.listByBrand(brandId)),
  update: async (id: string, changes: OpportunityChange) =>
    unwrapIpcResult(await desktopAPI.opportunities.update(id, changes)),
  delete: async (id: string) => unwrapIpcResult(await desktopAPI.opportunities.delete(id)),
}

export const opportunitiesQuery = (brandId: string) =>
  queryOptions({ queryKey: ['opportunities', brandId], queryFn: () => opportunitiesApi.listByBrand(brandId) })

const OPPORTUNITY_RISK_STATUS_ORDER = ['in_progress', 'new', 'completed', 'dismissed']
const PRIORITY_ORDER = ['P0', 'P1', 'P2', 'P3']

const rank = (order: string[], value: string | null) => order.indexOf(value ?? '') + 1 || 99

export const sortOpportunityRisks = (items: Opportunity[]) =>
  items.toSorted(
    (a, b) =>
      rank(OPPORTUNITY_RISK_STATUS_ORDER, a.status) - rank(OPPORTUNITY_RISK_STATUS_ORDER, b.status) ||
      rank(PRIORITY_ORDER, a.priority) - rank(PRIORITY_ORDER, b.priority) ||
      Date.parse(b.created_at) - Date.parse(a.created_at),
  )

/** Returns the title and the first message of the conversation that follows the item up. */
export function followUpOf({ id, type, title, description, priority, impact, scene }: Opportunity) {
  const [request, mark] = type === 'risk' ? ['处理风险', '【处理】'] : ['跟进机会', '【跟进】']
  const lines = [
    `${request}：${title}`,
    description && `描述：${description}`,
    priority && `优先级：${priority}`,
    impact && `影响程度：${impact}`,
    scene && `场景：${scene}`,
  ]
  return {
    title: mark + title,
    message: {
      content: lines.filter(Boolean).join('\n'),
      sourceContext: { source_type: type, source_id: id },
    },
  }
}
