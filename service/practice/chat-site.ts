import { setTimeout as sleep } from 'node:timers/promises'
import { z } from 'zod'
import type { Account, Accounts } from '../accounts/accounts'
import type { WebSessions } from '../accounts/web-sessions'
import {
  type Call,
  formBody,
  type Handler,
  jsonBody,
  type Reply,
  type Routes,
  ServiceError,
} from '../http/call'
import { asset, redirect, sharedAssets } from '../pages/page'
import type { Settings } from '../settings'
import type { Captcha } from './captcha'
import style from './chat.css?raw'
import script from './chat-page.ts?page-script'
import { chatPage, signInPage } from './chat-pages'
import { type Article, answerTo, publications } from './library'
import logo from './logo.svg?raw'
import type { ChatMessage, CitedPage } from './messages'

interface Dependencies {
  accounts: Accounts
  sessions: WebSessions
  settings: Settings
  captcha: Captcha
  /** The pause between two pieces of an answer. */
  pieceMs: number
  articleUrl(article: Article): string
}

const PIECE = /[\s\S]{1,4}/g
const THINKING_PIECES = 30

/** A cookie that page scripts can read, as on real sites. It only tells that somebody is signed in. */
const signedInMark = (seconds: number) => `practice_session_open=1; Max-Age=${seconds}; Path=/; SameSite=Lax`

const questionSchema = z.object({ question: z.string().trim().min(1).max(4000) })
const captchaSchema = z.object({ answer: z.string() })

/** A practice chat site that behaves like an AI platform's, with a sign-in and streamed answers. */
export function chatSiteRoutes(dependencies: Dependencies): Routes {
  const { accounts, sessions, captcha } = dependencies
  const signedIn =
    (handle: (call: Call, account: Account) => Reply): Handler =>
    call => {
      const account = sessions.account(call)
      if (!account) throw new ServiceError(401, 'unauthorized', '请先登录')
      return handle(call, account)
    }

  return {
    ...sharedAssets,
    'GET /chat.css': asset('text/css', style),
    'GET /chat.js': asset('text/javascript', script),
    'GET /icon.svg': asset('image/svg+xml', logo),

    'GET /': call => chatPage(sessions.account(call)),
    'GET /login': call => (sessions.account(call) ? redirect('/') : signInPage()),
    'POST /login': async call => {
      const form = formBody(call)
      const name = form.get('name') ?? ''
      try {
        const account = await accounts.signIn(name, form.get('password') ?? '')
        return redirect('/', { 'Set-Cookie': [sessions.start(account.id), signedInMark(90 * 24 * 60 * 60)] })
      } catch (error) {
        if (error instanceof ServiceError && error.status < 500) return signInPage(name, error)
        throw error
      }
    },
    'POST /logout': call => redirect('/', { 'Set-Cookie': [sessions.end(call), signedInMark(0)] }),

    'POST /ask': signedIn((call, account) => {
      const { question } = jsonBody(call, questionSchema)
      return messageStream(obstacle(question, account, dependencies) ?? writeAnswer(question, dependencies))
    }),
    'POST /captcha': signedIn((call, account) => {
      const { answer } = jsonBody(call, captchaSchema)
      const solved = captcha.solve(account.id, answer)
      return messageStream(solved ? [] : [{ type: 'captcha', image: captcha.draw(account.id) }])
    }),
  }
}

const messageStream = (messages: Iterable<ChatMessage> | AsyncIterable<ChatMessage>): Reply => ({
  status: 200,
  headers: { 'Content-Type': 'application/x-ndjson', 'Cache-Control': 'no-store' },
  body: (async function* () {
    for await (const message of messages) yield `${JSON.stringify(message)}\n`
  })(),
})

/** Returns the obstacle that the question or the settings ask for, if any. */
function obstacle(
  question: string,
  { id }: Account,
  { settings, captcha }: Dependencies,
): ChatMessage[] | undefined {
  const wants = (words: string, state: string) => question.includes(words) || settings.practiceState === state
  if (wants('练习封号', 'banned'))
    return [
      { type: 'notice', title: '账号已被封禁', text: '您的账号因违反用户使用规范已被禁言，暂时不能提问' },
    ]
  if (wants('练习限流', 'rate_limit'))
    return [{ type: 'notice', title: '提问次数超限', text: '今天的提问次数已经用完，请明天再来' }]
  if (wants('练习验证码', 'captcha') && !captcha.isSolved(id))
    return [{ type: 'captcha', image: captcha.draw(id) }]
}

async function* writeAnswer(
  question: string,
  { pieceMs, articleUrl }: Dependencies,
): AsyncGenerator<ChatMessage> {
  const { text, sources } = answerTo(question)
  await sleep(THINKING_PIECES * pieceMs)
  for (const piece of text.match(PIECE)!) {
    yield { type: 'text', text: piece }
    await sleep(pieceMs)
  }
  yield { type: 'sources', sources: sources.map(article => citedPage(article, articleUrl(article))) }
}

const citedPage = ({ publication, title, date, text }: Article, url: string): CitedPage => ({
  url,
  title,
  site: publications[publication],
  date,
  snippet: text.split('\n')[0],
})
