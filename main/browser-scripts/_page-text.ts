/** Returns the page's visible text, which is empty until the page has a body. */
// biome-ignore lint/performance/useDomNodeTextContent: the text of hidden parts doesn't count
export const readPageText = () => (document.body ? document.body.innerText : '')

export const hasAnyOf = (text: string, words: string[]) => words.some(word => text.includes(word))
