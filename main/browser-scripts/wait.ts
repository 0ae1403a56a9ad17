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

/** Looks again and again until the element can be seen or the text stands in the page; tells why if it never does. */
export default async function wait({ condition, value = '', timeout }: Condition): Promise<WaitResult> {
  const deadline = Date.now() + (timeout || DEFAULT_TIMEOUT_MS)
  const target = value.trim()
  const isMet = condition === 'selector' ? hasVisibleElement : hasText
  while (!attempt(() => isMet(target))) {
    if (Date.now() >= deadline) return { success: false, error: explain(condition, target) }
    // No animation frame: a page that nobody sees has none.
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

/** Pages often hold a hidden copy of an element before the one that is seen. */
const hasVisibleElement = (selector: string) =>
  [...document.querySelectorAll(selector)].some(element =>
    element.checkVisibility({ visibilityProperty: true }),
  )

/** Rendered text leaves out what fields and hidden editors hold. */
const hasText = (text: string) =>
  text !== '' &&
  // biome-ignore lint/performance/useDomNodeTextContent: only what can be seen
  (!!document.body?.innerText.includes(text) ||
    [...document.querySelectorAll(textHolders)].some(element => textIn(element).includes(text)))

const textIn = (element: Element) =>
  'value' in element && typeof element.value === 'string' ? element.value : element.textContent

function explain(condition: string, target: string): string | undefined {
  const visibility = document.visibilityState
  const suffix = visibility === 'visible' ? '' : `；页面可见性：${visibility}`
  if (condition === 'text') return `页面已渲染文本中未找到目标文本 "${target}"${suffix}`
  if (condition !== 'selector') return undefined
  try {
    return document.querySelector(target)
      ? `元素 "${target}" 在 DOM 树中存在，但处于不可见/隐藏状态（自身或祖先 display: none、visibility: hidden 或尺寸为 0）${suffix}`
      : `DOM 树中未找到匹配选择器 "${target}" 的元素${suffix}`
  } catch (error) {
    return `选择器语法异常: ${(error as Error).message}`
  }
}
