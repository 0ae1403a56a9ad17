import type { WorkflowDefinition } from '../../common/schemas/workflows'

/** Clues to the platform of a workflow that has no platform code, in order of precedence. */
const signs = [
  { code: 'doubao', name: '豆包', address: 'doubao.com' },
  { code: 'yuanbao', name: '元宝', address: 'yuanbao.tencent.com' },
  { code: 'kimi', name: 'kimi', address: 'kimi.' },
  { code: 'deepseek', name: 'deepseek', address: 'deepseek.com' },
  { code: 'qwen', name: '千问', address: 'tongyi.' },
]

/** Returns the platform of a run: the caller's choice, else the workflow's own code, else a guess. */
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
