import { EventEmitter } from 'node:events'
import { setImmediate as nextTask } from 'node:timers/promises'
import { expect, test } from 'vitest'
import type { Session } from '../engine/protocol'
import type { Box, PageReport, Picker } from './messages'
import { PageReports } from './page-reports'

/** Stands in for the engine: each document has a companion script that can report and be called. */
function openPage() {
  const waiting = new Map<string, PromiseWithResolvers<unknown>>()
  const calls: string[] = []
  const reported: PageReport[] = []
  const pressedFrames: Box[] = []
  const openSession = () =>
    Object.assign(new EventEmitter(), {
      async send(method: string, { frameId, contextId, expression }: Record<string, string> = {}) {
        if (method === 'Page.createIsolatedWorld') return { executionContextId: frameId }
        if (method !== 'Runtime.evaluate') return {}
        if (expression !== 'pageScript.nextReport()') {
          calls.push(`${contextId}: ${expression.replace('pageScript.', '')}`)
          return { result: {} }
        }
        waiting.set(contextId, Promise.withResolvers())
        return { result: { value: await waiting.get(contextId)!.promise } }
      },
    })
  const mainSession = openSession()
  const reports = new PageReports({
    mainFrameId: 'page',
    mainSession: mainSession as unknown as Session,
    lastPress: () => ({ x: 150, y: 160 }),
    onPressInFrame: box => pressedFrames.push(box),
    onReport: report => reported.push(report),
  })
  return {
    reports,
    pressedFrames,
    takeCalls: () => calls.splice(0),
    takeReported: () => reported.splice(0),
    async open(id: string, session = openSession()) {
      await reports.prepare(session as unknown as Session)
      session.emit('Page.frameNavigated', { frame: { id } })
      await nextTask()
    },
    mainSession,
    async report(id: string, report: PageReport) {
      waiting.get(id)!.resolve(report)
      await nextTask()
    },
    async leave(id: string) {
      waiting.get(id)!.reject(new Error('The document is gone'))
      await nextTask()
    },
  }
}

const list = (x: number, y: number): Picker => ({
  kind: 'suggestions',
  box: { x, y, width: 80, height: 20 },
  values: ['北京'],
})

test('an open list lies over its frame, gets the choice, and closes only with that frame', async () => {
  const page = openPage()
  await page.open('page', page.mainSession)
  for (const id of ['login', 'advert']) await page.open(id)

  await page.report('login', { press: { x: 50, y: 20, width: 300, height: 200 }, picker: list(40, 10) })
  expect(page.pressedFrames).toEqual([{ x: 100, y: 140, width: 300, height: 200 }])
  expect(page.takeReported()).toEqual([{ picker: list(140, 150) }])
  page.takeCalls()
  page.reports.pick('北京')
  expect(page.takeCalls()).toEqual(['login: pick("北京")'])

  await page.report('advert', { picker: null })
  await page.leave('advert')
  expect(page.takeReported().filter(({ picker }) => picker !== undefined)).toEqual([])
  await page.leave('login')
  expect(page.takeReported()).toEqual([{ picker: null }])
})

test('only the page itself has a title, icons and a field; every document learns who has the focus', async () => {
  const page = openPage()
  await page.open('page', page.mainSession)
  page.reports.setFocus(true)
  await page.open('frame')
  expect(page.takeCalls()).toEqual(['page: setFocus(false)', 'page: setFocus(true)', 'frame: setFocus(true)'])

  const report: PageReport = { title: '登录', icons: [], field: null, cursor: 'text', hasNewCookies: true }
  for (const id of ['page', 'frame']) await page.report(id, report)
  expect(page.takeReported()).toEqual([report, { cursor: 'text', hasNewCookies: true }])

  await page.leave('frame')
  page.reports.setFocus(false)
  expect(page.takeCalls()).toEqual(['page: setFocus(false)'])
})
