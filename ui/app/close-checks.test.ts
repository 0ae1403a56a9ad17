// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { fakeMain } from '../testing-bridge'

const { checkBeforeClose } = await import('./close-checks')

test('the window closes only when every check agrees, the latest asked first', async () => {
  const heard: string[] = []
  for (const request of ['acceptCloseRequest', 'confirmClose', 'cancelClose'] as const)
    fakeMain.handle({ [`window:${request}`]: () => void heard.push(request) })
  const answers = { run: true, document: false }
  const checks = Object.keys(answers).map(name =>
    checkBeforeClose(async () => {
      heard.push(name)
      return answers[name as keyof typeof answers]
    }),
  )
  const close = async () => {
    fakeMain.send('window:close-request', undefined)
    await vi.waitFor(() => expect(heard.at(-1)).toMatch(/^(confirm|cancel)Close$/))
    return heard.splice(0)
  }
  expect(await close()).toEqual(['acceptCloseRequest', 'document', 'cancelClose'])
  answers.document = true
  expect(await close()).toEqual(['acceptCloseRequest', 'document', 'run', 'confirmClose'])
  checks[1]()
  expect(await close()).toEqual(['acceptCloseRequest', 'run', 'confirmClose'])
  checks[0]()
})
