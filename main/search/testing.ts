import { EventEmitter } from 'node:events'
import type { BrowserState } from '../../common/browser-status'
import type { WorkflowDefinition, WorkflowStep } from '../../common/schemas/workflows'
import type { InteractiveElement, PageSnapshot } from '../browser-scripts/snapshot'
import type { SearchBrowser } from './search-browser'

/** A fake embedded page for tests of the code that drives it. Tests override the methods that they need. */
export class TestBrowser extends EventEmitter<{ stateChanged: [state: BrowserState] }> {
  state: BrowserState = 'agent_control'
  /** The calls made to the page, in order. */
  readonly calls: string[] = []
  anomaly: string | null = null
  /** The page's script is never surer than this of a user who has signed in. */
  loginState = { isLoggedIn: true, confidence: 0.7 }
  elements: Partial<InteractiveElement>[] = []
  #release: (() => void) | undefined

  setState(state: BrowserState) {
    this.state = state
    this.emit('stateChanged', state)
  }

  /** These methods simulate the user taking over the page and handing it back. */
  takeover = () => this.setState('user_control')
  release = () => {
    this.setState('agent_control')
    this.#release?.()
  }

  getState = () => this.state
  getStatus = () => ({ state: this.state, url: 'https://chat.test/', title: '聊天' })
  delay = (milliseconds: number) => new Promise<void>(resolve => setTimeout(resolve, milliseconds))
  stop = () => void this.calls.push('stop')
  ensureOpen = async (url: string) => {
    this.calls.push(`open ${url}`)
    if (this.state === 'idle') this.setState('agent_control')
  }
  runScript = async (name: string, _args?: unknown): Promise<unknown> => {
    if (name === 'page-anomaly') return this.anomaly
    this.calls.push(name)
    if (name === 'content-stable') return true
    if (name === 'draft') return { isTyped: false, texts: {} }
    return name === 'click-readiness' ? { found: true, ready: true } : undefined
  }
  agentSnapshot = async () => {
    this.calls.push('snapshot')
    return {
      visibleText: '页面文字',
      interactiveElements: this.elements.map((element, i) => ({ ref: String(i + 1), text: '', ...element })),
    } as PageSnapshot
  }
  agentClick = async (ref: string): Promise<unknown> => void this.calls.push(`click ${ref}`)
  agentType = async (ref: string, text: string, mode = 'replace') => {
    this.calls.push(mode === 'replace' ? `type ${ref} ${text}` : `${mode} ${ref} ${text}`)
    return { replaceDegraded: false }
  }
  agentPressKey = async (key: string, ref?: string) => void this.calls.push(`press ${key} ${ref}`)
  agentScroll = async (direction: string, amount = 500) =>
    void this.calls.push(`scroll ${direction} ${amount}`)
  agentWait = async (condition: string, value?: string, timeout?: number): Promise<{ success: boolean }> => {
    this.calls.push(['wait', condition, value, timeout].filter(part => part !== undefined).join(' '))
    return { success: true }
  }
  expectAnswer = async () => {}
  waitForAnswer = (options: object) => this.runScript('content-stable', options)
  agentExtract = async (selector?: string) => ({
    markdown: `text of ${selector}`,
    html: `<p>${selector}</p>`,
  })
  getLoginState = async () => this.loginState
  requestTakeover = (reason: string, { signal }: { signal?: AbortSignal } = {}) => {
    this.calls.push(`ask ${reason}`)
    return new Promise((resolve, reject) => {
      signal?.addEventListener('abort', () => reject(signal.reason))
      this.#release = () =>
        resolve({ success: true, currentUrl: 'https://chat.test/done', currentTitle: '完成' })
    })
  }
  capturePage = async (_reason: string, { outputPath }: { outputPath: string }) =>
    void this.calls.push(`capture ${outputPath}`)
  setViewportOverride = async (width: number, height?: number) =>
    void this.calls.push(`resize ${width} ${height}`)
  clearViewportOverride = async () => void this.calls.push('clear viewport')

  get asHost() {
    return this as unknown as SearchBrowser
  }
}

export const workflowOf = (
  steps: (Partial<WorkflowStep> & Pick<WorkflowStep, 'id' | 'type'>)[],
  fields: Partial<WorkflowDefinition> = {},
): WorkflowDefinition => ({
  id: 'test_search_workflow',
  name: '测试',
  executionMode: 'browser',
  revision: 3,
  steps: steps.map(step => ({ params: {}, ...step })),
  fallbackToAgent: true,
  requireLogin: false,
  output_type: null,
  platform_code: 'Test ',
  createdAt: '',
  updatedAt: '',
  ...fields,
})
