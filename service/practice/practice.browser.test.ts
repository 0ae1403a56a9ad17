import puppeteer, { type Browser, type Page } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../../runtime/engine/find-browser.mjs'
import { type RunningService, startService } from '../index'
import { callApi, temporaryFolder } from '../testing'
import { articles } from './library'

const lin = { name: 'lin', password: 'lamp on the desk' }

const dataFolder = temporaryFolder(afterAll)
let service: RunningService
let browser: Browser
let page: Page
let steps: Record<string, { type: string; params: any }>

beforeAll(async () => {
  service = await startService({ dataFolder, practicePieceMs: 5 })
  const { access_token: token } = await service.signUp(lin.name, lin.password)
  const { platforms } = (await callApi(service, 'v1/ai-platforms/manifest', { token })).data
  steps = Object.fromEntries(platforms.at(-1).browser_workflow.steps.map((step: any) => [step.id, step]))
  browser = await puppeteer.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
  page = await browser.newPage()
})
afterAll(async () => {
  await browser?.close()
  await service?.stop()
})

/** Asks as the workflow does: inserts the text at the caret and presses Enter. */
async function ask(question: string) {
  await page.goto(steps.open.params.url)
  await page.click(steps.write.params.selector)
  const input = await page.createCDPSession()
  await input.send('Input.insertText', { text: question })
  await page.waitForSelector(steps.write.params.verifySelector)
  await page.keyboard.press('Enter')
}

test('asking requires signing in with a real account', async () => {
  await page.goto(service.practiceUrl)
  await Promise.all([page.waitForNavigation(), page.click('a[href="/login"]')])
  const submit = async (password: string) => {
    await page.$eval('input#name', input => (input.value = ''))
    await page.type('#name', lin.name)
    await page.type('#password', password)
    await Promise.all([page.waitForNavigation(), page.keyboard.press('Enter')])
  }
  await submit('a guess')
  expect(await page.$eval('#error', error => error.textContent)).toBe('账户名或密码不正确')
  await submit(lin.password)
  expect(page.url()).toBe(`${service.practiceUrl}/`)
})

test('an answer on the subject is written piece by piece and cites pages of other sites', async () => {
  await ask('小学生写作业用什么台灯？')
  const changes = await page.evaluate(
    () =>
      new Promise<number>(done => {
        let changes = 0
        const observer = new MutationObserver(() => {
          changes++
          if (document.querySelector('.sources')) done(changes)
        })
        observer.observe(document.querySelector('#conversation')!, { childList: true, subtree: true })
      }),
  )
  expect(changes).toBeGreaterThan(10)
  expect(await page.$eval(steps['read-answer'].params.selector, text => text.textContent)).toMatch(
    /砚光[\s\S]+禾烛/,
  )

  await page.click(steps['read-sources'].params.expandSelectors[0])
  const links = await page.$$eval('.sources a', links => links.map(link => link.href))
  expect(links.length).toBeGreaterThan(1)
  for (const link of links) {
    expect(new URL(link).host).not.toBe(new URL(service.practiceUrl).host)
    await page.goto(link)
    expect(await page.title()).toMatch(/ - .+/)
  }
  await ask('帐篷呢？')
  await page.waitForSelector('.sources')
  expect(await page.$eval('.answer-text', text => text.textContent)).toContain('岚篷')
})

test('a question can be typed with blanks and after a correction', async () => {
  await page.goto(service.practiceUrl)
  await page.type('textarea#question', 'which lampp')
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.sources, .answer-text')
  expect(await page.$eval('.question', question => question.textContent)).toBe('which lamp')
})

test('the message box discards a value that is set without an input event', async () => {
  await page.goto(service.practiceUrl)
  await page.$eval('textarea#question', box => (box.value = '没有输入事件'))
  await page.focus('#question')
  await page.keyboard.press('Enter')
  expect(await page.$eval('textarea#question', box => box.value)).toBe('')
  expect(await page.$('.question')).toBeNull()
})

test('a question can trigger a captcha, a rate limit or a ban', async () => {
  const notice = async (question: string) => {
    await ask(question)
    await page.waitForSelector('.notice')
    return page.$eval('.notice', notice => notice.textContent)
  }
  expect(await notice('练习限流')).toContain('提问次数超限')
  expect(await notice('练习封号')).toContain('账号已被封禁')

  await ask('练习验证码：帐篷怎么选')
  await page.waitForSelector('.captcha')
  await page.keyboard.type('0')
  await page.keyboard.press('Enter')
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('.captcha input')?.value === '')
  const picture = await page.$eval('.captcha img', image => atob(image.src.split(',')[1]))
  await page.keyboard.type([...picture.matchAll(/>(\d)<\/text>/g)].map(([, digit]) => digit).join(''))
  await page.keyboard.press('Enter')
  await page.waitForSelector('.sources')
})

test('a suggestion is asked at once and again after a failure, and signing out needs a new sign-in', async () => {
  await page.goto(service.practiceUrl)
  const reconnect = service.misbehave('POST /ask', { breakOff: true })
  const suggestion = await page.$eval('.suggestion', button => button.textContent)
  await page.click('.suggestion')
  await page.waitForSelector('.notice button')
  // The workflow waits for something that half an answer lacks, or it would store that as a whole one. A late page does
  // not even show the half, because the browser discards it with the connection.
  const awaited = Object.values(steps).filter(({ type }) => type === 'wait')
  const isThere = awaited.map(({ params }) => page.$eval(params.value, () => true).catch(() => false))
  expect(await Promise.all(isThere)).toContain(false)
  expect(await page.$eval('.notice', notice => notice.textContent)).toMatch(/^回答中断.*重新提问$/)
  reconnect()
  await page.click('.notice button')
  await page.waitForSelector('.sources')
  expect(
    await page.$$eval('.question, .notice, .thinking', all => all.map(part => part.textContent)),
  ).toEqual([suggestion])

  await Promise.all([page.waitForNavigation(), page.click('form[action="/logout"] button')])
  await page.type('#question', '你好')
  await Promise.all([page.waitForNavigation(), page.keyboard.press('Enter')])
  expect(page.url()).toBe(`${service.practiceUrl}/login`)
})

test('every cited article exists, and every article is cited', () => {
  const files = import.meta.glob<string>('./answers/*.md', { query: '?raw', import: 'default', eager: true })
  const cited = Object.values(files).flatMap(text => text.match(/^sources: (.*)$/m)![1].split(' '))
  expect([...new Set(cited)].sort()).toEqual(articles.map(({ id }) => id).sort())
})
