import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Tiktoken } from 'js-tiktoken/lite'
import cl100k from 'js-tiktoken/ranks/cl100k_base'
import { htmlToMarkdown } from '../main/browser/html-to-markdown'
import { preprocessHtml } from '../main/browser/preprocess-html'
import { startService } from '../service/index'
import { startScriptedModel } from '../service/testing-model'
import { log } from '../worker/log'
import { startAgent } from '../worker/testing'
import { report } from './support/report'

const section = (n: number) =>
  `<section class="card"><h2><a href="/p/${n}">净水器 R${n}00</a></h2><p class="intro">三年<b>长效</b>滤芯，废水比 3:1，` +
  `适合小户型的厨下安装。</p><ul class="specs"><li>流速：1.6 升每分钟</li><li>噪音：38 分贝</li></ul></section>`
const page = `<main>${Array.from({ length: 60 }, (_, n) => section(n)).join('')}</main>`

/** What each conversation and each read web page cost before the model has written a word. */
export default async function promptTokens() {
  log.info = () => {}
  const folder = mkdtempSync(join(tmpdir(), 'bench-tokens-'))
  const turns = [{ toolCalls: [{ name: 'browser_extract' }] }, '好']
  const model = await startScriptedModel(turns, { provider: 'deepseek' })
  const service = await startService({ dataFolder: folder, settings: model.settings })
  const { access_token } = await service.signUp('lin')
  const html = preprocessHtml(page)
  const agent = await startAgent(`${service.url}/api/v1/llm`, {
    getAccessToken: () => access_token,
    skillsDir: join(import.meta.dirname, '../main/skills'),
    serve: method => (method === 'browserExtract' ? { html, markdown: htmlToMarkdown(html) } : undefined),
  })
  await agent.prompt('你好').completion

  const tokenizer = new Tiktoken(cl100k)
  const tokens = (value: unknown) => `${tokenizer.encode(JSON.stringify(value)).length} tokens`
  const [{ body }, { body: next }] = model.requests
  report('the first request of a conversation', tokens([body.messages, body.tools]))
  report('a web page of 60 short sections', tokens(next.messages.at(-1)!.content))

  await agent.stop()
  await Promise.all([service.stop(), model.stop()])
  rmSync(folder, { recursive: true })
}
