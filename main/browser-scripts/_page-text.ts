/** What the page shows; nothing while it has no body yet. */
// biome-ignore lint/performance/useDomNodeTextContent: the text of hidden parts doesn't count
export const readPageText = () => (document.body ? document.body.innerText : '')
