import { timestampToBeijingDate } from '../../common/business-day'
import type { Routes } from '../http/call'
import { ServiceError } from '../http/call'
import type { Orders } from '../media-delivery/orders'
import { Html, html } from '../pages/html'
import { markdownToHtml } from '../pages/markdown'
import { page, sharedAssets } from '../pages/page'
import { articles, publications } from './library'

/** Serves one invented publication. Each has its own host name, as real sources do. */
export function articleSiteRoutes(publication: string, orders: Orders): Routes {
  const name = publications[publication]
  const own = articles.filter(article => article.publication === publication)
  const show = (title: string, body: Html) =>
    page({
      title,
      body: html`<header class="top"><a class="name" href="/">${name}</a></header>
<main class="sheet">${body}</main>`,
    })
  const showArticle = ({
    title,
    source,
    date,
    body,
    note,
  }: Record<'title' | 'source' | 'date' | 'body' | 'note', string>) =>
    show(
      `${title} - ${source}`,
      html`<article class="document">
  <h1>${title}</h1>
  <p class="muted">${source} <time datetime="${date}">${date}</time></p>
  ${new Html(body)}
  <p class="muted">${note}</p>
</article>`,
    )

  return {
    ...sharedAssets,
    'GET /': () =>
      show(
        name,
        html`<ul class="rows">${own.map(
          ({ slug, title, date }) =>
            html`<li><a class="grow" href="/${slug}">${title}</a><time class="muted">${date}</time></li>`,
        )}</ul>`,
      ),
    'GET /:slug': ({ params }) => {
      const article = own.find(({ slug }) => slug === params.slug)
      if (!article) throw new ServiceError(404, 'not_found', '没有这篇文章')
      const { title, date, text } = article
      return showArticle({
        title,
        source: name,
        date,
        body: markdownToHtml(text),
        note: '练习用的虚构文章，其中的品牌并不存在',
      })
    },
    'GET /placements/:itemNo': ({ params }) => {
      const placement = orders.findPlacement(publication, params.itemNo)
      if (!placement) throw new ServiceError(404, 'not_found', '没有这篇文章')
      return showArticle({
        title: placement.title,
        source: placement.mediumName,
        date: timestampToBeijingDate(placement.publishedAt / 1000),
        body: placement.html,
        note: '练习订单发布的文章，只在这台电脑上可见',
      })
    },
  }
}
