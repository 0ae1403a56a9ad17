import type { WorkflowDefinition } from '../../common/schemas/workflows'

/** How a workflow without a platform's code gives its platform away, in the order in which the signs count. */
const signs = [
  { code: 'doubao', name: '豆包', address: 'doubao.com' },
  { code: 'yuanbao', name: '元宝', address: 'yuanbao.tencent.com' },
  { code: 'kimi', name: 'kimi', address: 'kimi.' },
  { code: 'deepseek', name: 'deepseek', address: 'deepseek.com' },
  { code: 'qwen', name: '千问', address: 'tongyi.' },
]

/** The platform that a run asks: as the caller says, as the workflow says, or a guess. */
export function resolvePlatformCode(workflow: WorkflowDefinition, explicitCode?: string): string {
  const given = explicitCode?.trim() || workflow.platform_code?.trim()
  if (given) return given.toLowerCase()
  const [id, name, address] = [workflow.id, workflow.name, workflow.targetUrl].map(text =>
    (text ?? '').toLowerCase(),
  )
  const fitting = signs.find(
    sign => id.includes(sign.code) || name.includes(sign.name) || address.includes(sign.address),
  )
  return fitting?.code ?? 'common'
}
