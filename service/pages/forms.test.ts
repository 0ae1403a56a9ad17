// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'

test('a removal is asked about first, and a form that takes time says so and is sent once', async () => {
  await import('./forms')
  const sent: string[] = []
  const send = ({ id }: HTMLElement) => sent.push(id)
  vi.spyOn(HTMLFormElement.prototype, 'submit').mockImplementation(function (this: HTMLElement) {
    send(this)
  })
  addEventListener('submit', event => {
    if (!event.defaultPrevented) send(event.target as HTMLElement)
    event.preventDefault()
  })
  // jsdom has no dialogs.
  Object.assign(HTMLDialogElement.prototype, {
    showModal() {},
    close(this: HTMLDialogElement, answer: string) {
      this.returnValue = answer
      this.dispatchEvent(new Event('close'))
    },
  })
  document.body.innerHTML = `<form id="remove" data-confirm="移除甲？"><button>移除</button></form>
    <form id="save"><button data-busy="验证中…">保存</button></form>`
  const texts = (selector: string) => Array.from(document.querySelectorAll(selector), it => it.textContent)
  const press = (selector: string) => document.querySelector<HTMLButtonElement>(selector)!.click()

  for (const answer of ['取消', '移除']) {
    press('#remove button')
    expect([texts('dialog'), sent]).toEqual([['移除甲？取消移除'], []])
    press(`dialog button:nth-of-type(${answer === '取消' ? 1 : 2})`)
  }
  for (let click = 0; click < 2; click++) press('#save button')
  expect(sent).toEqual(['remove', 'save'])
  expect(texts('dialog, button')).toEqual(['移除', '验证中…'])
})
