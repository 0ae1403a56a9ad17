/** Returns the current page as an HTML document that can be opened again. */
export default function pageHtml(): string {
  try {
    return document.documentElement?.outerHTML || document.body?.outerHTML || ''
  } catch (error) {
    return `<!DOCTYPE html><html><body>Failed to serialize DOM: ${error}</body></html>`
  }
}
