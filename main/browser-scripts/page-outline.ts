import { sliceText } from '../../common/slice-text'
import { findAll } from './_components'
import { readPageText } from './_page-text'

const sourceMarkers = ['篇来源', '篇网页', 'sources', '参考来源', '引用']

/** Summarises the page for the log: its location, the start of its text, and the elements with the most text. */
export default function pageOutline() {
  const text = readPageText()
  return {
    url: location.href,
    title: document.title,
    text: sliceText(text, 0, 300),
    largestParts: findAll('div, section, article, main')
      .map(element => ({ element, length: element.textContent.trim().length }))
      .filter(({ element, length }) => length > 200 && element.childElementCount < 20 && isLarge(element))
      .sort((a, b) => b.length - a.length)
      .slice(0, 5)
      .map(({ element, length }) => ({
        tag: element.tagName.toLowerCase(),
        className: (element.getAttribute('class') ?? '').slice(0, 80),
        textLength: length,
        children: element.childElementCount,
        data: [...element.attributes]
          .filter(({ name }) => name.startsWith('data-'))
          .map(({ name, value }) => `${name}=${value.slice(0, 30)}`)
          .join(', '),
      })),
    sourceMarkers: sourceMarkers.filter(marker => text.includes(marker)),
  }
}

const isLarge = (element: Element) => {
  const { width, height } = element.getBoundingClientRect()
  return width > 100 && height > 50
}
