import { expect, test } from 'vitest'
import { findSkillFaults } from './skill-check'

const SKILL = `---
name: writer
description: "写作"
metadata:
  category: "engine"
  depends_on: "writer"
  produces: "/knowledge/content/{title}.md,db:brand_products"
  triggers: ""
---
[模板](../writer/reference/a.md) /skills/writer/SKILL.md \`aliases\` \`writer\` {{AI_PLATFORMS}}
\`query_db_data({"domain": "emotion_trend", "filter": {"pageNo": 1}})\`
\`sync_domain_data({"domain": "brand_products", "data": {"products": [{"name": "甲", "description": ""}]}})\`
### brand_analysis_status
workflow_status
`

const faultsOf = (skill: string) =>
  findSkillFaults({ 'writer/SKILL.md': skill, 'writer/reference/a.md': '' }, 'aliases')

test('accepts a skill that names only what exists', () => {
  expect(faultsOf(SKILL)).toEqual([])
})

test.each([
  ['name: writer', 'name: author', 'name'],
  ['"写作"', `"${'长'.repeat(1025)}"`, 'description'],
  ['""\n---', '""', 'front matter'],
  ['depends_on: "writer"', 'depends_on: "reader"', 'depends_on'],
  ['db:brand_products', 'db:products', 'produces'],
  ['query_db_data', 'query_data', 'no such tool'],
  ['emotion_trend', 'emotions', 'domain'],
  ['pageNo', 'page', '"page" is not an argument'],
  ['"name": "甲"', '"name": "甲", "price": 1', '"price" is not an argument'],
  ['`aliases`', '`alias_list`', 'alias_list'],
  ['{{AI_PLATFORMS}}', '{{PLATFORMS}}', '{{PLATFORMS}} stands for nothing'],
  ['\nworkflow_status', '', 'does not explain the field "workflow_status"'],
  ['reference/a.md', 'reference/b.md', 'writer/reference/b.md does not exist'],
  ['/skills/writer', '/skills/reader', 'reader/SKILL.md does not exist'],
])('reports a fault when %j is changed', (right, wrong, fault) => {
  expect(faultsOf(SKILL.replace(right, wrong))).toEqual([expect.stringContaining(fault)])
})
