// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'

test('a removal is asked about first, and a form that takes time says so and is sent once', async () => {
  await import('./forms')
  const sent: string[] = []
  addEventListener('submit', event => {
    if (!event.defaultPrevented) sent.push((event.target as HTMLFormElement).id)
    event.preventDefault()
  })
  document.body.innerHTML = `<form id="remove" data-confirm="移除？"><button>移除</button></form>
    <form id="save"><button data-busy="验证中…">保存</button></form>`
  const press = (id: string) => document.querySelector<HTMLButtonElement>(`#${id} button`)!.click()
  const ask = vi.spyOn(window, 'confirm').mockReturnValueOnce(false).mockReturnValueOnce(true)
  for (const id of ['remove', 'remove', 'save', 'save']) press(id)
  expect(ask.mock.calls).toEqual([['移除？'], ['移除？']])
  expect(sent).toEqual(['remove', 'save'])
  expect([...document.querySelectorAll('button')].map(button => button.textContent)).toEqual([
    '移除',
    '验证中…',
  ])
})
