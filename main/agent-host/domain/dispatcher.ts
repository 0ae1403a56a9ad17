import { BROWSER_METHODS, isDomainMethod, payloadSchemas } from '../../../common/agent/domain-methods'
import type { AgentDomainRequest, WorkerIdentity } from '../../../common/agent/messages'
import { toTriggerSource } from '../../../common/agent/protocol'
import { AppError } from '../../../common/app-error'
import { errorMessage } from '../../../common/error-message'
import { log } from '../../base/log'
import type { BrowserHost } from '../../browser/browser-host'
import type { PageGate } from '../../browser/page-gate'
import type { DomainContext, DomainHandlerResult, DomainHandlers } from './handlers'

interface Dependencies {
  handlers: DomainHandlers
  getBrowserHost(): BrowserHost | undefined
  pageGate: PageGate
  /** Sends the brands to the online service if they have changed. */
  pushBrands(): void
}

export type Dispatch = (
  worker: WorkerIdentity,
  request: Pick<AgentDomainRequest, 'method' | 'payload'>,
  signal: AbortSignal,
) => Promise<DomainHandlerResult>

/** Returns the function that checks a worker's domain request and runs its handler. It rejects with an `AppError`. */
export function createDispatcher({ handlers, getBrowserHost, pageGate, pushBrands }: Dependencies): Dispatch {
  return async (worker, { method, payload }, signal) => {
    const browserHost = getBrowserHost()
    if (!browserHost) throw new AppError('runtime_not_ready', 'BrowserHost 未初始化')

    const fields: Record<string, unknown> = Object(payload)
    const brandId = readOwnBrandId(fields, worker)
    const triggerSource = toTriggerSource(fields.triggerSource)
    const context = { worker, brandId, triggerSource, signal, browserHost }

    const result = await runHandler({ handlers, pageGate }, method, payload, context).catch(error => {
      throw new AppError('internal', errorMessage(error), undefined, { cause: error })
    })
    // Of the agent's changes, only a brand's analysis progress is stored at the service.
    if (result.syncDomains?.includes('brand_analysis_status')) pushBrands()
    return result
  }
}

/** A worker acts only for its own account and brand. */
function readOwnBrandId({ brandId, brand_id, accountId }: Record<string, unknown>, worker: WorkerIdentity) {
  const isForeign = (named: unknown, own: string) =>
    typeof named === 'string' && named !== '' && named !== own
  if (isForeign(accountId, worker.accountId) || [brandId, brand_id].some(id => isForeign(id, worker.brandId)))
    throw new AppError('validation', '不能访问其他账户或品牌的数据')
  return [brandId, brand_id].find(id => typeof id === 'string') ?? worker.brandId
}

async function runHandler(
  { handlers, pageGate }: Pick<Dependencies, 'handlers' | 'pageGate'>,
  method: string,
  payload: unknown,
  context: DomainContext,
) {
  if (!isDomainMethod(method) || !handlers[method]) throw new Error(`未知的 domain 方法: ${method}`)
  const { data, error } = payloadSchemas[method].safeParse(payload)
  if (error)
    throw new Error(`[${method}] 参数校验失败: ${error.issues.map(issue => issue.message).join('; ')}`)
  if (BROWSER_METHODS.has(method)) pageGate.requireAvailable(context.triggerSource)

  try {
    // The compiler cannot tell that the schema and the handler belong to the same method.
    return await handlers[method](data as never, context)
  } catch (failure) {
    if (!/FOREIGN KEY constraint failed|SQLITE_CONSTRAINT/.test(errorMessage(failure)))
      throw new Error(withRecoveryHint(failure), { cause: failure })
    log.error('[AgentDomain] 内部数据持久化错误:', context.brandId, method, failure)
    throw new Error('系统内部错误，请联系平台反馈问题')
  }
}

/** The first row that matches gives the hint. */
const recoveryHints: { code?: string; text?: RegExp; hint: string }[] = [
  { code: 'browser_closed', hint: '浏览器已被关闭，请重新使用 browser_navigate 打开页面' },
  {
    text: /Element not found|ref=/,
    hint: '元素未找到，请使用 browser_snapshot 获取最新的页面快照和元素编号',
  },
  { text: /状态错误|浏览器未打开/, hint: '请先使用 browser_navigate 打开网页' },
  { text: /浏览器正在加载/, hint: "请使用 browser_wait(condition: 'load') 等待页面加载完成" },
]

function withRecoveryHint(failure: unknown) {
  const message = errorMessage(failure)
  const row = recoveryHints.find(({ code, text }) => text?.test(message) ?? code === Object(failure).code)
  return row ? `${message}。恢复建议：${row.hint}` : message
}
