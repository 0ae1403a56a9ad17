// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import type { Account } from '../accounts/accounts'
import { chatPage } from './chat-pages'

test('questions are asked one after the other, and the next can be written during an answer', async () => {
  document.documentElement.innerHTML = String(chatPage({ name: 'lin' } as Account).body)
  Object.assign(document, { scrollingElement: document.documentElement })
  const answers: ((text: string) => void)[] = []
  const answer = () => new Promise<Response>(done => answers.push(text => done(new Response(text))))
  vi.stubGlobal('fetch', vi.fn(answer))
  await import('./chat-page')

  const box = document.querySelector<HTMLTextAreaElement>('#question')!
  const send = document.querySelector<HTMLButtonElement>('.send')!
  const write = (text: string) => {
    box.value = text
    box.dispatchEvent(new Event('input'))
  }
  const asked = () => [...document.querySelectorAll('.question')].map(question => question.textContent)
  write('台灯呢？')
  send.click()
  write('帐篷呢？')
  box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  expect([asked(), box.value, send.disabled]).toEqual([['台灯呢？'], '帐篷呢？', true])

  answers[0]('{"type":"text","text":"禾烛"}\n')
  await expect.poll(() => send.disabled).toBe(false)
  send.click()
  expect([asked(), box.value]).toEqual([['台灯呢？', '帐篷呢？'], ''])
  expect(document.querySelector('.answer-text')!.textContent).toContain('禾烛')
})
