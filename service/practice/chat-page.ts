// Runs in the chat page: handles the message box, the streamed answer and obstacles such as the captcha.
import { markdownToHtml } from '../pages/markdown'
import type { ChatMessage, CitedPage } from './messages'

const conversation = document.querySelector<HTMLElement>('#conversation')!
const composer = document.querySelector<HTMLFormElement>('#composer')!
const box = document.querySelector<HTMLTextAreaElement>('#question')!
const send = document.querySelector<HTMLButtonElement>('.send')!

/** The box is a controlled input, as on real sites: a value that is set without an input event is discarded. */
let draft = ''
let isAnswering = false

function render() {
  if (box.value !== draft) box.value = draft
  send.disabled = !draft.trim() || isAnswering
}

box.addEventListener('input', () => {
  draft = box.value
  render()
})
box.addEventListener('blur', render)
box.addEventListener('keydown', event => {
  // While an input method is composing, Enter chooses a word.
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return
  event.preventDefault()
  render()
  submit()
})
composer.addEventListener('submit', event => {
  event.preventDefault()
  submit()
})
for (const suggestion of document.querySelectorAll('.suggestion'))
  suggestion.addEventListener('click', () => {
    draft = suggestion.textContent!
    submit()
  })

function submit() {
  const question = draft.trim()
  if (!question || isAnswering) return
  if (conversation.dataset.signedIn === undefined) return location.assign('/login')
  draft = ''
  document.querySelector('.welcome')?.remove()
  show(element('p', 'question', question))
  void ask(question)
}

async function ask(question: string) {
  isAnswering = true
  render()
  const thinking = show(element('p', 'thinking', '正在查阅资料'))
  try {
    let answer: ReturnType<typeof openAnswer> | undefined
    for await (const message of post('/ask', { question })) {
      thinking.remove()
      if (message.type === 'captcha') showCaptcha(message.image, question)
      else if (message.type === 'notice') show(notice(message.title, message.text))
      else {
        answer ??= openAnswer()
        if (message.type === 'text') answer.write(message.text)
        else answer.cite(message.sources)
      }
    }
  } catch {
    const retry = element('button', 'button', '重新提问')
    const failed = notice('回答中断', '与练习平台的连接断开了')
    failed.append(retry)
    retry.addEventListener('click', () => {
      failed.remove()
      void ask(question)
    })
    show(failed)
  }
  thinking.remove()
  isAnswering = false
  render()
}

function openAnswer() {
  const text = element('div', 'answer-text')
  const answer = element('article', 'answer')
  answer.append(text)
  show(answer)
  let markdown = ''
  return {
    write(piece: string) {
      markdown += piece
      keepingPlace(() => {
        text.innerHTML = markdownToHtml(markdown)
      })
    },
    cite: (sources: CitedPage[]) => keepingPlace(() => answer.append(sourceList(sources))),
  }
}

function sourceList(sources: CitedPage[]) {
  const list = element('ol', 'sources-list')
  for (const { url, title, site, date, snippet } of sources) {
    const link = element('a', 'source')
    Object.assign(link, { href: url, target: '_blank', rel: 'noopener' })
    link.append(
      element('strong', 'source-title', title),
      element('span', 'source-site', site),
      element('time', 'source-date', date),
      element('span', 'source-snippet', snippet),
    )
    const item = element('li')
    item.append(link)
    list.append(item)
  }
  const details = element('details', 'sources')
  details.append(element('summary', '', `参考 ${sources.length} 篇资料`), list)
  return details
}

function showCaptcha(image: string, question: string) {
  const form = element('form', 'captcha')
  const picture = element('img')
  Object.assign(picture, { src: image, alt: '图中有四位数字' })
  const input = element('input')
  Object.assign(input, { inputMode: 'numeric', maxLength: 4, autocomplete: 'off', required: true })
  input.setAttribute('aria-label', '图中的数字')
  form.append(element('strong', '', '请完成验证'), element('span', '', '输入图中的四位数字后继续'))
  form.append(picture, input, element('button', 'button primary', '提交'))
  form.addEventListener('submit', async event => {
    event.preventDefault()
    const { value: again } = await post('/captcha', { answer: input.value }).next()
    form.remove()
    if (again?.type === 'captcha') showCaptcha(again.image, question)
    else void ask(question)
  })
  show(form)
  input.focus()
}

function notice(title: string, text: string) {
  const box = element('div', 'notice')
  box.role = 'alert'
  box.append(element('strong', '', title), element('span', '', text))
  return box
}

async function* post(path: string, body: unknown): AsyncGenerator<ChatMessage> {
  const headers = { 'Content-Type': 'application/json' }
  const response = await fetch(path, { method: 'POST', headers, body: JSON.stringify(body) })
  if (response.status === 401) location.assign('/login')
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  const reader = response.body!.pipeThrough(new TextDecoderStream()).getReader()
  let rest = ''
  for (let read = await reader.read(); !read.done; read = await reader.read()) {
    const lines = (rest + read.value).split('\n')
    rest = lines.pop()!
    for (const line of lines) yield JSON.parse(line)
  }
}

/** Follows the text as it grows, but never pulls back a reader who has scrolled up. */
function keepingPlace(change: () => void) {
  const page = document.scrollingElement!
  const isAtEnd = page.scrollHeight - page.scrollTop - page.clientHeight < 40
  change()
  if (isAtEnd) page.scrollTop = page.scrollHeight
}

function show<T extends HTMLElement>(block: T): T {
  conversation.append(block)
  document.scrollingElement!.scrollTop = document.scrollingElement!.scrollHeight
  return block
}

function element<K extends keyof HTMLElementTagNameMap>(tag: K, className = '', text = '') {
  const node = document.createElement(tag)
  if (className) node.className = className
  node.textContent = text
  return node
}

render()
