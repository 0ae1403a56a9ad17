import { z } from 'zod'
import { WRITE_DOMAINS, type WriteDomain } from '../../common/agent/domain-methods'
import { listDomains, recordDomains } from '../../common/agent/sync-data'
import { isRecord, withoutNulls } from '../../common/unknown-values'
import { defineTool } from './define-tool'

const BRAND_FIELDS = Object.entries(recordDomains.brand_identity.shape)
  .map(([name, form]) => (form.safeParse(undefined).success ? `${name}?` : name))
  .join(', ')

export const syncDomainData = defineTool({
  name: 'sync_domain_data',
  description: `把当前品牌某一个业务域的数据同步到数据库，按域批量创建或更新记录。这是覆盖式写入：给出的字段会覆盖已有的值。一次调用只能同步一个域，不得混合多个域的数据。各字段的详细规范见 db-connector 技能。data 的形式：
- brand_identity：{ ${BRAND_FIELDS} }
- brand_analysis_status：{ workflow_status }，取值为 init、analyzing、analysis_completed 或 analysis_failed
- opportunities：{ opportunities: [{ type, title, description, … }] }，type 和 title 都相同的记录会被更新
- scenario_questions：{ questions: [{ question_content, id?, … }] }，带已有 id 的问题会被更新，其余的会新增；新增的问题不能与已有问题重复，否则整次同步失败
- brand_products：{ products: [{ name, description, … }] }，同名的产品会被更新
- brand_competitors：{ competitors: [{ name, description, … }] }，同名的竞品会被更新
列表中不合规的条目会被忽略并写入 warnings，请修正后重新同步这些条目。`,
  schema: z.object({
    domain: z.enum(WRITE_DOMAINS).describe('要同步的业务域'),
    // Declared as an object, because some providers refuse a property without a type.
    data: z.any().meta({ type: 'object', description: '该业务域的数据对象，格式见该域的规范' }),
  }),
  async call({ domain, data: given }, { send, brandId }) {
    const { data, kept, warnings } = check(domain, readJsonText(given))
    const hint = await send<string | undefined>('syncDomainData', { domain, data, brandId })
    const report = warnings.length > 0 && {
      message: `同步完成，其中成功 ${kept} 项，忽略 ${warnings.length} 项`,
      synced_count: kept,
      failed_count: warnings.length,
      warnings,
    }
    return JSON.stringify({ success: true, ...report, ...(hint && { hint }) }, null, 2)
  },
  describeFailure: message => `同步失败: ${message}`,
})

/** Some models send a nested object as its JSON text. */
function readJsonText(data: unknown) {
  try {
    return typeof data === 'string' ? JSON.parse(data) : data
  } catch {
    return data
  }
}

/** Returns the data to send, and a warning for each list entry that was left out. Throws if the form is wrong. */
function check(domain: WriteDomain, given: unknown) {
  if (domain === 'brand_identity' || domain === 'brand_analysis_status')
    return {
      data: parseData<unknown>(recordDomains[domain], withoutEmptyFields(given)),
      kept: 1,
      warnings: [],
    }

  const { member, item } = listDomains[domain]
  const list = parseData(z.object({ [member]: z.array(z.unknown()) }), given)[member]
  const results = list.map(entry => item.safeParse(withoutEmptyFields(entry)))
  const entries = results.flatMap(({ data }) => data ?? [])
  const warnings = results.flatMap(({ error }, index) => (error ? { index, reason: listIssues(error) } : []))
  return { data: { [member]: entries }, kept: entries.length, warnings }
}

/** A field without a value is null when the model reads a record, and comes back so when the record is changed. */
const withoutEmptyFields = (record: unknown) => (isRecord(record) ? withoutNulls(record) : record)

function parseData<Data>(form: z.ZodType<Data>, data: unknown): Data {
  const result = z.object({ data: form }).safeParse({ data })
  if (!result.success) throw new Error(`参数校验错误: ${listIssues(result.error)}`)
  return result.data.data
}

const listIssues = ({ issues }: z.ZodError) =>
  issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join('; ')
