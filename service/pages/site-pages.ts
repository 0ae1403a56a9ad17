import type { Routes } from '../http/call'
import { Html, html } from './html'
import { markdownToHtml } from './markdown'
import mediaDeliveryTerms from './media-delivery-terms.md?raw'
import { logoImage, page, redirect, sharedAssets } from './page'
import privacy from './privacy.md?raw'
import support from './support.md?raw'
import terms from './terms.md?raw'

/** The pages and files that need no sign-in. */
export const siteRoutes: Routes = {
  ...sharedAssets,
  'GET /': () => redirect('/dashboard'),
  'GET /terms': () => documentPage('用户协议', terms),
  'GET /media-delivery-terms': () => documentPage('媒体投放服务协议', mediaDeliveryTerms),
  'GET /privacy': () => documentPage('隐私政策', privacy),
  'GET /contact/support': () => documentPage('反馈与支持', support),
}

const documentPage = (title: string, markdown: string) =>
  page({
    title: `${title} · Sorvent`,
    body: html`<header class="top">${logoImage}<span class="name">Sorvent</span></header>
<main class="sheet"><article class="document">${new Html(markdownToHtml(markdown))}</article></main>`,
  })
