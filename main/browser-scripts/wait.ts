import { findAll, findElement } from './_components'
import { readPageText, textIn } from './_page-text'

export interface WaitResult {
  success: boolean
  error?: string
}

interface Condition {
  condition: string
  value?: string
  timeout?: number
}

const DEFAULT_TIMEOUT_MS = 5000
const POLL_MS = 100
const textHolders =
  'textarea, input, [contenteditable="true"], [class*="ProseMirror"], [class*="tiptap"], [class*="editor"]'

/** Polls until the element is visible or the text appears in the page. On timeout it reports the reason. */
export default async function wait({ condition, value = '', timeout }: Condition): Promise<WaitResult> {
  const deadline = performance.now() + (timeout || DEFAULT_TIMEOUT_MS)
  const target = value.trim()
  const isMet = condition === 'selector' ? hasVisibleElement : hasText
  while (!attempt(() => isMet(target))) {
    if (performance.now() >= deadline) return { success: false, error: explain(condition, target) }
    // Use a timer, because hidden pages get no animation frames.
    await new Promise(resolve => setTimeout(resolve, POLL_MS))
  }
  return { success: true }
}

function attempt(isMet: () => boolean) {
  try {
    return isMet()
  } catch {
    return false
  }
}

/** Pages often have a hidden copy of an element before the visible one. */
const hasVisibleElement = (selector: string) =>
  findAll(selector).some(element => element.checkVisibility({ visibilityProperty: true }))

/** The rendered text does not include the content of fields and hidden editors. */
const hasText = (text: string) =>
  text !== '' &&
  (readPageText().includes(text) || findAll(textHolders).some(element => textIn(element).includes(text)))

function explain(condition: string, target: string): string | undefined {
  const visibility = document.visibilityState
  const suffix = visibility === 'visible' ? '' : `；页面可见性：${visibility}`
  if (condition === 'text') return `页面已渲染文本中未找到目标文本 "${target}"${suffix}`
  if (condition !== 'selector') return undefined
  try {
    return findElement(target)
      ? `元素 "${target}" 在 DOM 树中存在，但处于不可见/隐藏状态（自身或祖先 display: none、visibility: hidden 或尺寸为 0）${suffix}`
      : `DOM 树中未找到匹配选择器 "${target}" 的元素${suffix}`
  } catch (error) {
    return `选择器语法异常: ${(error as Error).message}`
  }
}
