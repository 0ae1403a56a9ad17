import { GIVEN_ANSWERS } from '../../common/ai-platforms'
import { html } from '../pages/html'
import type { Provider } from '../providers/providers'
import type { KeyCheck, KeyStatus } from './keys'

interface State {
  label: string
  tone?: 'good' | 'warning' | 'bad'
  text?: string
}

const checkStates: Record<KeyCheck['outcome'], (message: string) => State> = {
  works: () => ({ label: '已验证', tone: 'good' }),
  untried: message => ({ label: '未能验证', tone: 'warning', text: `密钥已保存，但没能验证：${message}` }),
  failed: message => ({
    label: '请求失败',
    tone: 'warning',
    text: `密钥已保存，但平台没有完成请求：${message}`,
  }),
  refused: message => ({ label: '密钥被拒绝', tone: 'bad', text: `请换一个密钥：${message}` }),
}

function stateOf({ hasKey, problem, check }: KeyStatus): State {
  if (problem) return { label: '未启用', tone: 'bad', text: problem }
  if (check) return checkStates[check.outcome](check.message)
  return { label: hasKey ? '已设置' : '未设置' }
}

/** One provider's row on the account page. `error` says why the key that was just entered wasn't stored. */
export function keyRow(provider: Provider, status: KeyStatus, error?: string) {
  const { code, name, keyPage, gives, note } = provider
  const { hasKey, hasOwnAddress } = status
  const { label, tone, text } = stateOf(status)
  const action = `/dashboard/keys/${code}`
  return html`<li class="key-row" id="${code}">
  <div>
    <label for="key-${code}">${name}</label> <span class="chip ${tone}">${label}</span>
    <p class="secondary">${GIVEN_ANSWERS[gives]}</p>
    ${note && html`<p class="muted">${note}</p>`}
    ${hasOwnAddress && html`<p class="muted">使用设置文件里的地址。它不支持平台的搜索接口时，回答不经联网搜索</p>`}
  </div>
  <div class="field">
    <form method="post" action="${action}#key-${code}">
      <input id="key-${code}" name="key" type="password" autocomplete="off" required
        placeholder="${hasKey ? '已保存。粘贴新密钥可以替换' : '粘贴密钥（API Key）'}"
        ${error && html`aria-invalid="true" aria-describedby="error"`}>
      <button class="button" data-busy="验证中…">保存</button>
    </form>
    ${error && html`<p class="error" id="error" role="alert">${error}</p>`}
    ${text && html`<p class="outcome ${tone}" role="status">${text}</p>`}
    <div class="actions muted">
      <a href="${keyPage}" target="_blank" rel="noreferrer">获取密钥</a>
      ${
        hasKey &&
        html`<form method="post" action="${action}/check">
        <button class="link-button" data-busy="验证中…">重新验证</button>
      </form>
      <form method="post" action="${action}/remove" data-confirm="移除 ${name} 的密钥？要再使用这个平台，需要重新填写。">
        <button class="link-button">移除</button>
      </form>`
      }
    </div>
  </div>
</li>`
}
