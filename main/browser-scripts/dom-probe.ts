import { findAll } from './_components'
import { readPageText } from './_page-text'

const editors =
  '[contenteditable="true"], textarea, input:not([type="hidden"]), [class*="editor"], [class*="ProseMirror"], [class*="lexical"]'
const answers =
  '[class*="markdown"], [class*="reply"], [class*="dialogue"], [class*="content-wrapper"], [data-reply-message]'
const sourceButtons =
  '#search-guide-tool, [class*="reference"], [class*="source"], [class*="tool"], button, [role="button"], a'
const overlays =
  '[class*="modal"], [class*="dialog"], [class*="overlay"], [class*="popup"], [class*="login"], iframe'

/** Collects what a step looked for and what the page contains instead, to help debug a workflow. */
export default function domProbe({ selector }: { selector: string | null }) {
  return {
    url: location.href,
    title: document.title,
    bodySnippet: readPageText().slice(0, 500),
    targetQuery: selector && queryTarget(selector),
    candidateEditors: first(5, editors, element => ({
      ...nameOf(element, 100),
      contentEditable: element.getAttribute('contenteditable'),
      dataAttrs: [...element.attributes]
        .filter(({ name }) => name.startsWith('data-'))
        .map(({ name, value }) => `${name}=${value.slice(0, 30)}`),
      rect: sizeOf(element),
    })),
    candidateMarkdownContainers: first(5, answers, element => ({
      ...nameOf(element, 100),
      childrenCount: element.childElementCount,
      textLength: element.textContent.length,
    })),
    candidateReferenceButtons: first(
      5,
      sourceButtons,
      element => ({
        ...nameOf(element, 80),
        textSnippet: element.textContent.trim().slice(0, 40),
        rect: sizeOf(element),
      }),
      element =>
        /参考|来源|篇|search|reference|source/i.test(element.textContent) || element.id.includes('search'),
    ),
    overlaysAndDialogs: first(4, overlays, element => ({
      ...nameOf(element, 80),
      rect: sizeOf(element),
      textSnippet: element.textContent.slice(0, 60),
    })),
  }
}

function first<Shown>(
  count: number,
  selector: string,
  show: (element: Element) => Shown,
  isWanted: (element: Element) => boolean = () => true,
): Shown[] {
  try {
    return findAll<Element>(selector).filter(isWanted).slice(0, count).map(show)
  } catch {
    return []
  }
}

function queryTarget(selector: string) {
  try {
    const found = findAll(selector)
    return { selector, matchedCount: found.length, matched: found.slice(0, 3).map(describeTarget) }
  } catch (error) {
    return { selector, error: String(error) }
  }
}

function describeTarget(element: Element) {
  const { display, visibility, opacity, pointerEvents } = getComputedStyle(element)
  const { x, y, width, height } = element.getBoundingClientRect()
  return {
    ...nameOf(element, 150),
    rect: { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) },
    isVisible: element.checkVisibility({ visibilityProperty: true }),
    display,
    visibility,
    opacity,
    pointerEvents,
    disabled: element.matches(':disabled') || element.getAttribute('aria-disabled') === 'true',
    textContentSnippet: element.textContent.trim().slice(0, 150),
    outerHtmlSnippet: element.outerHTML.slice(0, 2000),
    parentOuterHtmlSnippet: element.parentElement?.outerHTML.slice(0, 1000) ?? null,
  }
}

const nameOf = (element: Element, classLength: number) => ({
  tagName: element.tagName.toLowerCase(),
  id: element.id,
  className: (element.getAttribute('class') ?? '').slice(0, classLength),
})

const sizeOf = (element: Element) => {
  const { width, height } = element.getBoundingClientRect()
  return { width: Math.round(width), height: Math.round(height) }
}
