import { createHash } from 'node:crypto'
import { PRACTICE_PLATFORM } from '../../common/practice'
import logo from './logo.svg?raw'

const icon = `data:image/svg+xml;base64,${Buffer.from(logo).toString('base64')}`

/** Describes the practice chat site for the manifest, with the workflow that drives its page. */
export class PracticePlatform {
  readonly #url: () => string

  /** `url` is known once the service listens. */
  constructor(url: () => string) {
    this.#url = url
  }

  describe(isActive: boolean) {
    const url = this.#url()
    return {
      code: PRACTICE_PLATFORM,
      name: '练习平台',
      site_url: url,
      icon_url: icon,
      execution_mode: 'browser',
      is_active: isActive,
      browser_workflow: workflow(url),
    }
  }
}

function workflow(url: string) {
  const definition = {
    id: `${PRACTICE_PLATFORM}_search_workflow`,
    name: '练习平台 搜索',
    description: '在练习平台提问，读取回答和参考资料',
    target_url: url,
    require_login: true,
    fallback_to_agent: true,
    output_type: 'ai_search_result',
    retry_policy: { maxRetries: 2, retryDelayMs: 1000 },
    anomaly_config: {
      rate_limit: { keywords: ['提问次数超限', '服务排队拥堵'], selectors: ['.notice'] },
    },
    steps: [
      { id: 'open', type: 'navigate', label: '打开新对话', params: { url }, timeout: 30_000 },
      { id: 'look', type: 'snapshot', label: '查看页面', params: {} },
      {
        id: 'write',
        type: 'type',
        label: '输入问题',
        // biome-ignore lint/suspicious/noTemplateCurlyInString: the application puts the question in
        params: { selector: '#question', text: '${query}', verifySelector: '.send:enabled' },
        retryCount: 2,
      },
      {
        id: 'send',
        type: 'press_key',
        label: '发送',
        params: { key: 'Enter', selector: '#question', verifySelector: '.answer' },
        retryCount: 1,
      },
      {
        id: 'settle',
        type: 'wait',
        label: '等待回答写完',
        params: { condition: 'stable', value: '.answer-text', stableDuration: 3, timeout: 90_000 },
      },
      {
        id: 'complete',
        type: 'wait',
        label: '等待参考资料，它们在完整的回答之后出现',
        params: { condition: 'selector', value: '.sources', timeout: 10_000 },
      },
      {
        id: 'read-answer',
        type: 'extract',
        label: '读取回答',
        params: { selector: '.answer-text', storeKey: 'answer', preprocess: { removeSelectors: ['.cite'] } },
      },
      {
        id: 'read-sources',
        type: 'extract',
        label: '读取参考资料',
        params: {
          extractType: 'references',
          selector: ['.sources'],
          expandSelectors: ['.sources summary'],
          storeKey: 'sources',
        },
        skipOnFailure: true,
      },
    ],
  }
  // The application updates a workflow when its revision changes, so the revision is a hash of the content.
  const digest = createHash('sha256').update(JSON.stringify(definition)).digest()
  return { ...definition, revision: digest.readUInt32BE() || 1 }
}
