// Runs in our pages and shows message boxes over them.
import type { RuntimePage } from './private-channel'

declare const runtimePage: RuntimePage

export interface MessageDialog {
  id: number
  kind: 'info' | 'warning' | 'error'
  title?: string
  message: string
  detail?: string
  buttons: string[]
  defaultButton: number
  cancelButton: number
}

const styles = `
  dialog {
    box-sizing: border-box; width: min(420px, calc(100vw - 32px)); padding: 20px 24px; border: 0;
    border-radius: 12px; background: Canvas; color: CanvasText; color-scheme: light dark;
    box-shadow: 0 16px 48px #0005; font: 14px/1.6 system-ui, sans-serif; white-space: pre-wrap;
    overflow-wrap: anywhere; user-select: text;
  }
  dialog::backdrop { background: #0006; }
  h1 { margin: 0 0 8px; font-size: 16px; }
  p { margin: 0 0 8px; }
  .detail { opacity: .7; max-height: 40vh; overflow: auto; }
  .mark { float: left; margin: 2px 12px 8px 0; width: 20px; height: 20px; border-radius: 50%; color: #fff;
    font: bold 14px/20px system-ui; text-align: center; }
  .info { background: #2563eb; } .warning { background: #d97706; } .error { background: #dc2626; }
  footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: 16px; clear: both; }
  button { min-width: 80px; padding: 6px 16px; border: 1px solid #8886; border-radius: 8px; background: none;
    color: inherit; font: inherit; }
  button:hover { background: #8882; }
  button.default { border-color: transparent; background: #2563eb; color: #fff; }
  button:focus-visible { outline: 2px solid #2563eb; outline-offset: 2px; }
`

const channel = runtimePage.channel('message-dialog')
channel.on((options: MessageDialog) => show(options, button => channel.send({ id: options.id, button })))

let openCount = 0

// The page must not receive keys while a dialog is open. This listener is registered before the page's own.
addEventListener('keydown', event => openCount && event.stopImmediatePropagation(), true)

function show(options: MessageDialog, reply: (button: number) => void) {
  const host = document.createElement('div')
  const root = host.attachShadow({ mode: 'closed' })
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(styles)
  root.adoptedStyleSheets = [sheet]

  const dialog = element('dialog')
  dialog.setAttribute('role', 'alertdialog')
  dialog.append(element('div', options.kind === 'info' ? 'i' : '!', `mark ${options.kind}`))
  if (options.title) dialog.append(element('h1', options.title))
  dialog.append(element('p', options.message))
  if (options.detail) dialog.append(element('p', options.detail, 'detail'))

  const finish = (button: number) => {
    // Returns the focus to where it was.
    dialog.close()
    host.remove()
    openCount--
    reply(button)
  }
  const footer = element('footer')
  const buttons = options.buttons.map((text, index) => {
    const button = element('button', text, index === options.defaultButton ? 'default' : '')
    button.addEventListener('click', () => finish(index))
    return button
  })
  footer.append(...buttons)
  dialog.append(footer)
  dialog.addEventListener('cancel', event => {
    event.preventDefault()
    finish(options.cancelButton)
  })

  root.append(dialog)
  document.documentElement.append(host)
  openCount++
  dialog.showModal()
  buttons[options.defaultButton]?.focus()
}

function element<Name extends keyof HTMLElementTagNameMap>(name: Name, text = '', className = '') {
  return Object.assign(document.createElement(name), { textContent: text, className })
}
