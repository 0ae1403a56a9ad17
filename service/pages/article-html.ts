import { Html } from './html'

/** Renders a user's Markdown without scripts. The renderer is large, so it is loaded on first use. */
export async function articleToHtml(markdown: string): Promise<Html> {
  const { markdownToSafeHtml } = await import('../../common/safe-html')
  return new Html(markdownToSafeHtml(markdown))
}
