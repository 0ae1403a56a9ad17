import { appendFileSync, mkdirSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import type { WorkflowDefinition, WorkflowStep } from '../../../common/schemas/workflows'
import { within } from '../../../common/within'
import { assertWithinRoot } from '../../../common/within-root'
import type { InteractiveElement, PageSnapshot } from '../../browser-scripts/snapshot'
import { failureText } from '../blocking-failures'
import { safeFileName } from '../failure-pictures'
import type { SearchBrowser } from '../search-browser'

const HTML_LIMIT_MS = 3500
const PROBE_LIMIT_MS = 2000

/** Set at build time. The log is meant for workflow authors, never for users. */
export const isDiagnosticLogEnabled = () =>
  /^(true|1)$/i.test((process.env.ENABLE_Q_SEARCH_DIAGNOSTIC_LOG ?? '').trim())

interface StepContext {
  platformCode: string
  workflow: WorkflowDefinition
  step: WorkflowStep
  snapshot?: PageSnapshot
  browser: Pick<SearchBrowser, 'runScript' | 'getStatus'>
  durationMs: number
}

interface Entry {
  level: string
  scope: string
  message: string
  /** When absent, the page is not inspected. */
  htmlKind?: string
  outcome: object
  details: object
}

/** Records failed steps, and each step's first success for comparison. Errors in here never affect the run. */
export class DiagnosticLog {
  readonly #baselines = new Set<string>()

  constructor(private readonly folder = createTaskLogBaseDir()) {}

  /** With `isPageStuck` the page is not queried, because the query would hang too. */
  logFailure(context: StepContext & { error: unknown; isPageStuck: boolean }) {
    const { step, error, isPageStuck } = context
    const { skipOnFailure = false } = step
    const text = failureText(error) || 'Unknown error'
    return this.#record(context, {
      level: skipOnFailure ? 'WARN' : 'ERROR',
      scope: skipOnFailure ? 'WARN' : 'FAIL',
      message: `步骤执行失败${skipOnFailure ? '但已跳过' : ''} [${nameOf(step)}] - ${text}`,
      htmlKind: isPageStuck ? undefined : 'failure',
      outcome: { status: skipOnFailure ? 'SKIPPED_SCENE' : 'FAILURE_SCENE', skipOnFailure },
      details: { error: text, errorStack: error instanceof Error ? error.stack : undefined },
    })
  }

  async logSuccess(context: StepContext & { matchedElement?: InteractiveElement }) {
    const { platformCode, step, matchedElement, browser } = context
    const key = `${platformCode}:${step.id}`
    if (this.#baselines.has(key)) return
    this.#baselines.add(key)
    await this.#record(context, {
      level: 'INFO',
      scope: 'SUCCESS',
      message: `步骤执行成功 (对照组) [${nameOf(step)}]`,
      htmlKind: 'baseline',
      outcome: { status: 'SUCCESS_BASELINE' },
      details: {
        matchedElement: matchedElement && describeMatch(matchedElement, step),
        url: browser.getStatus().url,
      },
    })
  }

  async #record(
    { platformCode, workflow, step, snapshot, browser, durationMs }: StepContext,
    { level, scope, message, htmlKind, outcome, details }: Entry,
  ) {
    try {
      const folder = join(this.folder, safeFileName(platformCode))
      const file = assertWithinRoot(this.folder, join(folder, `${safeFileName(step.id)}.log`))
      const selector = resolveDiagnosticTargetSelector(step.params)
      const now = new Date().toISOString()
      const html = htmlKind
        ? await dumpPageHtml(
            browser,
            join(folder, 'html', `${safeFileName(step.id)}_${htmlKind}_${now.replace(/[:.]/g, '-')}.html`),
          )
        : undefined
      const record = {
        ...outcome,
        timestamp: now,
        platform: platformCode,
        workflowId: workflow.id,
        stepId: step.id,
        stepType: step.type,
        stepLabel: step.label,
        stepParams: step.params,
        durationMs,
        ...details,
        ...html,
        snapshotContext: extractSnapshotContext(snapshot, selector),
        liveDomProbe: htmlKind
          ? await collectLiveDomProbe(browser, selector)
          : { skipped: true, reason: 'DOM probe skipped due to timeout or cascade protection' },
      }
      const text = message + (html?.htmlPath ? ` | HTML: ${html.htmlPath}` : '')
      const line = `[${now}] [PID:${process.pid}] [${level}] [QSearchDiagnostic:${scope}:${platformCode}:${step.id}] ${text}`
      mkdirSync(folder, { recursive: true })
      appendFileSync(file, `${line} | Meta: ${JSON.stringify(record, null, 2)}\n`)
    } catch (error) {
      console.error('[StepDiagnosticLogger] Failed to write diagnostic log:', error)
    }
  }
}

/** Creates the log folder for one run or batch, under the working directory. */
function createTaskLogBaseDir(time = new Date()) {
  const two = (value: number) => String(value).padStart(2, '0')
  const day = [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('-')
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds()].map(two).join('-')
  return resolve('logs/q-search', `${day}_${clock}`)
}

const nameOf = ({ label, type }: WorkflowStep) => label || type

const describeMatch = ({ ref, tag, id, className, text }: InteractiveElement, { params }: WorkflowStep) => ({
  ref,
  tag,
  id,
  className,
  text: text.slice(0, 50),
  selector: [params.selector ?? []].flat().join(', '),
})

/** Returns the selector that the step looks for in the page. */
function resolveDiagnosticTargetSelector(params: Record<string, any> = {}): string | null {
  const target = params.selector ?? params.value ?? params.verifySelector
  if (Array.isArray(target)) return target.filter(text => typeof text === 'string' && text.trim()).join(', ')
  return typeof target === 'string' ? target : null
}

async function dumpPageHtml(browser: StepContext['browser'], path: string) {
  try {
    const html = await within(
      HTML_LIMIT_MS,
      browser.runScript('page-html'),
      () => new Error(`Timed out after ${HTML_LIMIT_MS}ms`),
    )
    if (!html) throw new Error('Page returned empty HTML')
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, html)
    return { htmlPath: path, rawHtmlPath: path }
  } catch (error) {
    return { htmlPath: null, rawHtmlPath: null, htmlError: failureText(error) }
  }
}

async function collectLiveDomProbe(browser: StepContext['browser'], selector: string | null) {
  const timedOut = new Error()
  try {
    return await within(PROBE_LIMIT_MS, browser.runScript('dom-probe', { selector }), () => timedOut)
  } catch (error) {
    return error === timedOut
      ? { probeTimeout: true, timeoutMs: PROBE_LIMIT_MS }
      : { failedToProbe: true, error: failureText(error) }
  }
}

function extractSnapshotContext(snapshot: PageSnapshot | undefined, selector: string | null) {
  if (!snapshot) return { hasSnapshot: false }
  const { interactiveElements: elements, viewportSize, scrollPosition } = snapshot
  const wanted = (selector ?? '').toLowerCase()
  const matched = elements.filter(({ id, className, tag, text }) =>
    [id, className, tag, text].some(value => value && wanted.includes(value.toLowerCase())),
  )
  const editors = elements.filter(
    ({ tag, className }) =>
      tag === 'input' || tag === 'textarea' || /editor|prosemirror|lexical|input/i.test(className ?? ''),
  )
  return {
    hasSnapshot: true,
    totalInteractiveElements: elements.length,
    viewportSize,
    scrollPosition,
    matchedInSnapshotCount: matched.length,
    matchedInSnapshotSample: matched.slice(0, 5),
    editorCandidatesCount: editors.length,
    editorCandidatesSample: editors.slice(0, 5),
  }
}
