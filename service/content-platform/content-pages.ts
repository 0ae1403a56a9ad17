import type { PracticeContentPlatform } from '../../common/practice-content-platforms'
import type { Account } from '../accounts/accounts'
import { credentialFields } from '../accounts/credential-fields'
import type { ServiceError } from '../http/call'
import { articleToHtml } from '../pages/article-html'
import { type Html, html } from '../pages/html'
import { page } from '../pages/page'
import type { Post } from './content-store'

/** The platform that reviews refuses an article with these words, so that a refusal can be tried out. */
export const REFUSED_WORDS = '练习拒稿'

type Reader = Account | undefined

const date = (time: number) => html`<time class="muted">${new Date(time).toLocaleDateString('sv')}</time>`

export function contentPages(
  { name, icon, needsReview, maxCovers }: PracticeContentPlatform,
  now: () => number,
) {
  const head = html`<link rel="stylesheet" href="/content.css">`
  const reviewChip = (visibleAt: number) =>
    visibleAt > now() && html`<span class="chip warning">审核中</span>`

  const sheet = (title: string, reader: Reader, content: Html) =>
    page({
      title,
      icon,
      head,
      body: html`<header class="top">
  <img class="logo" src="${icon}" alt="">
  <a class="name" href="/">${name}</a>
  ${
    reader
      ? html`<span class="secondary">${reader.name}</span>
        <a class="button" href="/write">写文章</a>
        <form method="post" action="/logout"><button class="button">退出登录</button></form>`
      : html`<a class="button" href="/login">登录</a>`
  }
</header>
<main class="sheet">${content}</main>`,
    })

  return {
    credentials(creating: boolean, typedName = '', error?: ServiceError) {
      const action = creating ? '注册' : '登录'
      return page({
        title: `${action} - ${name}`,
        icon,
        status: error?.status,
        body: html`<main class="centred"><div class="card">
  <img class="logo" src="${icon}" alt="">
  <h1>${action}${name}</h1>
  <p class="secondary">这里的账户独立于 Sorvent，文章只在这台电脑上可见</p>
  <form method="post" novalidate>
    ${credentialFields({ name: typedName, error, creating })}
    <button class="button primary wide">${action}</button>
  </form>
  <p class="foot">${creating ? html`已有账户？<a href="/login">登录</a>` : html`还没有账户？<a href="/signup">注册</a>`}</p>
</div></main>`,
      })
    },

    home: (reader: Reader, posts: Pick<Post, 'id' | 'title' | 'postedAt' | 'visibleAt'>[]) =>
      sheet(
        name,
        reader,
        html`<h1>最新文章</h1>
${needsReview && html`<p class="secondary">文章审核约一分钟后公开；含有「${REFUSED_WORDS}」的文章会被拒绝</p>`}
${!posts.length && html`<p class="hint">还没有文章。在 Sorvent 的知识库里打开一篇文档，点击「发布」即可发到这里</p>`}
<ul class="rows">${posts.map(
          ({ id, title, postedAt, visibleAt }) =>
            html`<li><a class="grow" href="/articles/${id}${visibleAt > now() && '/preview'}">${title}</a>${reviewChip(visibleAt)}${date(postedAt)}</li>`,
        )}</ul>`,
      ),

    article: async (reader: Reader, post: Post & { author?: string }) =>
      sheet(
        `${post.title} - ${name}`,
        reader,
        html`<article class="document">
  <h1>${post.title}</h1>
  <p class="muted">${post.author} ${date(post.postedAt)} ${reviewChip(post.visibleAt)}</p>
  <div class="covers">${post.covers.map((cover, index) => html`<img src="${cover}" alt="封面 ${index + 1}">`)}</div>
  ${await articleToHtml(post.content)}
  <p class="tags">${post.tags.map(tag => html`<span class="chip">${tag}</span>`)}</p>
</article>`,
      ),

    // The page's title must not contain the article's title: a matching title means that the article is public.
    underReview: (reader: Reader) =>
      sheet(
        '暂不可见',
        reader,
        html`<h1>文章正在审核</h1><p class="secondary">审核大约需要一分钟，请稍后刷新</p>`,
      ),

    editor: (reader: Reader) =>
      sheet(
        `写文章 - ${name}`,
        reader,
        html`<form id="editor">
  <h1>写文章</h1>
  <div class="field"><label for="title">标题</label><input id="title" required autofocus></div>
  <div class="field"><label for="content">正文（Markdown）</label><textarea id="content" rows="12" required></textarea></div>
  <div class="field"><label for="tags">标签（用逗号分隔）</label><input id="tags"></div>
  <label>插入图片 <input id="pictures" type="file" accept="image/*" multiple></label>
  <label>封面（最多 ${maxCovers} 张） <input id="covers" type="file" accept="image/*" multiple></label>
  <p id="error" class="outcome bad" role="alert"></p>
  <button class="button primary">发布文章</button>
</form>
<script type="module" src="/editor.js"></script>`,
      ),
  }
}
