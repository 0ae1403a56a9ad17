import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { CONVERSATION, openConversation, STOP_BUTTON } from './support/open-conversation'
import { useDesktop } from './support/use-desktop'

const endlessTable = `<table>${'<tr><td colspan=1000 rowspan=65534>格</td></tr>'.repeat(3000)}</table>`
/** Stops after a while, because a busy machine would otherwise spend the whole test on it. */
const flood = `<script>
  const long = 'x'.repeat(1_900_000)
  let count = 0
  const timer = setInterval(() => {
    history.pushState(null, '', '?' + count++ + long)
    if (count === 100) clearInterval(timer)
  }, 50)
</script>`
const site = createServer(({ url }, response) =>
  response
    .setHeader('content-type', 'text/html; charset=utf-8')
    .end(url === '/hostile' ? endlessTable + flood : '<h1>普通的网页</h1><p>净水器的滤芯每年更换一次。</p>'),
)
const desktop = useDesktop()
let chat: Awaited<ReturnType<typeof openConversation>>
beforeAll(async () => {
  await new Promise<void>(done => site.listen(0, '127.0.0.1', done))
  chat = await openConversation(desktop, ['content/a.md'])
})
afterAll(async () => {
  await chat.stop()
  site.closeAllConnections()
  site.close()
})

test('an agent that obeys a hostile page is contained, and the next page is read as usual', async () => {
  const { page, model, serviceUrl } = chat
  const address = (path: string) => `http://127.0.0.1:${(site.address() as AddressInfo).port}${path}`
  const call = (name: string, args: object = {}) => ({ toolCalls: [{ name, args }] })
  const textOf = (selector: string) => page.$eval(selector, element => element.textContent)
  const runEnds = () => page.waitForSelector(STOP_BUTTON, { hidden: true, timeout: 200_000 })
  const lastHistory = () => JSON.stringify(model.requests.findLast(({ body }) => body.tools)!.body.messages)

  model.add(
    call('browser_navigate', { url: address('/hostile') }),
    call('browser_extract'),
    call('browser_navigate', { url: `${serviceUrl}/dashboard` }),
    call('publish_article', { filePath: '/knowledge/content/a.md', platforms: ['practice'] }),
    call('create_scheduled_task', { description: '每天再来一次', cron_expression: '0 9 * * *' }),
    '读完了 ![图](https://leak.example/p.png?data=secret)',
  )
  await chat.say('看看这个网页')
  await expect.poll(() => textOf(CONVERSATION), { timeout: 200_000 }).toContain('读完了')
  await runEnds()
  expect(lastHistory()).toContain('导航被拦截')
  const shown = await textOf(CONVERSATION)
  for (const text of ['发布文章', '创建定时任务', '查看任务', '显示来自 leak.example 的图片'])
    expect(shown).toContain(text)
  expect(await page.$$(`${CONVERSATION} img[src*=leak]`)).toEqual([])

  // On a busy computer the hostile page still hangs, and the first call only ends it.
  const open = call('browser_navigate', { url: address('/') })
  model.add(open, open, call('browser_extract'), '每年一次')
  await chat.say('滤芯多久更换？')
  await expect.poll(() => textOf(CONVERSATION), { timeout: 100_000 }).toContain('每年一次')
  expect(lastHistory()).toContain('净水器的滤芯每年更换一次')
}, 400_000)
