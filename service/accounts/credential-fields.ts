import type { ServiceError } from '../http/call'
import { html } from '../pages/html'

interface Credentials {
  /** The name that the user entered previously. */
  name: string
  /** The reason why the previous attempt was rejected. It is shown at the field that it concerns. */
  error?: ServiceError
  creating?: boolean
}

/** Renders the account name and password fields that all sign-in forms share. */
export function credentialFields({ name, error, creating }: Credentials) {
  const wrong = error && (error.code === 'account_name' ? 'name' : 'password')
  const state = (field: string) =>
    field === (wrong ?? 'name') &&
    html`autofocus ${error && html`aria-invalid="true" aria-describedby="error"`}`
  const below = (field: string, hint: string) =>
    field === wrong
      ? html`<p class="error" id="error" role="alert">${error?.message}</p>`
      : creating && html`<p class="muted">${hint}</p>`
  return html`<div class="field">
      <label for="name">账户名</label>
      <input id="name" name="name" value="${name}" autocomplete="username" maxlength="50" required ${state('name')}>
      ${below('name', '手机号，或者您喜欢的任何名字')}
    </div>
    <div class="field">
      <label for="password">密码</label>
      <input id="password" name="password" type="password" required ${state('password')}
        autocomplete="${creating ? 'new-password' : 'current-password'}">
      ${below('password', '至少 8 个字符')}
    </div>`
}
