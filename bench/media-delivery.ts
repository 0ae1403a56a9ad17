import { Desktop } from '../e2e/support/desktop'
import { openArticleForPlacement } from '../e2e/support/open-media-workbench'
import { median } from './support/figures'
import { report } from './support/report'

const MEDIA_COUNT = 5000
const PAGES = ['2', '3', '2', '3', '2', '3', '2']

/** Turning a page of a large catalogue, and the time from the press in the cashier to the confirmation. */
export default async function mediaDelivery() {
  const desktop = new Desktop()
  const paths: string[] = []
  const requestsTo = (path: string) => paths.splice(0).filter(other => other.includes(path)).length
  await desktop.start()
  const app = await openArticleForPlacement(desktop, {
    practiceMediaCount: MEDIA_COUNT,
    onRequest: ({ path }) => paths.push(path),
  })
  try {
    const { page, press, see, card } = app
    await app.enterWorkbench()
    paths.length = 0
    const times: number[] = []
    for (const number of PAGES) times.push(await page.evaluate(timePageTurn, number, card(1)))
    const perTurn = requestsTo('/platforms') / PAGES.length
    const bare = await page.evaluate(async () => {
      const start = performance.now()
      await electronAPI.mediaDelivery.getPlatforms({ resource_kind: 'news' })
      return Math.round(performance.now() - start)
    })
    report(
      `Press to drawn cards, ${MEDIA_COUNT} media`,
      `${median(times)} ms, ${perTurn} catalogue request (the request alone: ${bare} ms)`,
    )

    await press('选择', card(1))
    await press('确认发布')
    await press('同意协议')
    const cashier = await app.cashier()
    const start = performance.now()
    await cashier.click('button')
    await see('发布提交成功')
    const confirmedMs = Math.round(performance.now() - start)
    paths.length = 0
    await new Promise(resolve => setTimeout(resolve, 5000))
    report(
      'Press in the cashier to confirmation',
      `${confirmedMs} ms (poll interval: 2000 ms); ${requestsTo('/payment-transactions')} status requests afterwards`,
    )
  } finally {
    await desktop.stop()
    await app.stop()
  }
}

/** Runs in the page. */
async function timePageTurn(number: string, firstCard: string) {
  const firstName = () => document.querySelector(firstCard)?.ariaLabel
  const before = firstName()
  const buttons = [...document.querySelectorAll<HTMLElement>('[role=dialog] nav button')]
  const start = performance.now()
  buttons.find(button => button.textContent === number)!.click()
  while (!firstName() || firstName() === before) await new Promise(requestAnimationFrame)
  await new Promise(requestAnimationFrame)
  return performance.now() - start
}
