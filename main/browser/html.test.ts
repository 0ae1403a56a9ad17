import { expect, test } from 'vitest'
import { htmlToMarkdown } from './html-to-markdown'
import { type HtmlPreprocessConfig, preprocessHtml } from './preprocess-html'

const list = '<ul><li>甲</li><li>乙 Ad</li></ul>'
const paragraphs = '<div><p>1</p><p>2</p><p>3 <b>Mark</b> x</p><p>4</p></div><p>后</p>'

test.each<[string, string, HtmlPreprocessConfig, string]>([
  ['asks for nothing', '<P>a\u200B', { removeSelectors: [], stripZeroWidthChars: false }, '<P>a\u200B'],
  ['takes null for nothing', '<P>a', null as never, '<P>a'],
  [
    'takes a null list for an empty one',
    list,
    { removeFromText: null as never, removeSelectors: ['li'] },
    '<ul></ul>',
  ],
  ['removes', '<p>a<i class="ad">b</i></p>', { removeSelectors: ['', '.ad'] }, '<p>a</p>'],
  [
    'keeps addresses',
    '<i class="ad"></i><a href="/?a=1&amp;reg_id=2">b</a>',
    { removeSelectors: ['.ad'] },
    '<a href="/?a=1&amp;reg_id=2">b</a>',
  ],
  ['unwraps', '<p>a<i>b<u>c</u></i>d</p>', { unwrapSelectors: ['i'] }, '<p>ab<u>c</u>d</p>'],
  ['removes the smallest holder of a text', list, { removeTextContains: ['aD'] }, '<ul><li>甲</li></ul>'],
  ['removes the parent of a split text', `<p>x</p>${list}`, { removeTextContains: ['甲乙'] }, '<p>x</p>'],
  ['leaves the body', '<body>ad<p>x</p></body>', { removeTextContains: ['ad'] }, '<body>ad<p>x</p></body>'],
  [
    'cuts inside the innermost holder',
    paragraphs,
    { removeFromText: ['mark'] },
    '<div><p>1</p><p>2</p><p>3 </p><p>4</p></div><p>后</p>',
  ],
  ['cuts what follows', paragraphs, { removeFromText: ['3 '] }, '<div><p>1</p><p>2</p></div><p>后</p>'],
  [
    'strips after matching',
    '<p>a\u200Bd</p>',
    { removeTextContains: ['ad'], stripZeroWidthChars: true },
    '<p>ad</p>',
  ],
])('preprocessing %s', (_, html, config, expected) => {
  expect(preprocessHtml(html, config)).toBe(expected)
})

test('an invalid selector is named in the error', () => {
  expect(() => preprocessHtml('<p>', { unwrapSelectors: ['div['] })).toThrow(
    /^HTML 预处理失败：unwrapSelectors 选择器 "div\[" 无效（.+）$/,
  )
})

test.each([
  [
    '<h2>题</h2><ul><li>一</li></ul><pre><code class="language-js">a\nb</code></pre>',
    '## 题\n\n-   一\n\n```js\na\nb\n```',
  ],
  [
    '<pre><code><span>a</span></code><code>  b</code><code>c<br>d</code></pre><pre><code><div>e</div><div>f\n</div>g</code></pre>',
    '```\na\n  b\nc\nd\n```\n\n```\ne\nf\ng\n```',
  ],
  [
    '<p>选<em>护眼</em>灯<b>甲</b><strong><i>乙</i><br></strong>&lt;name&gt;</p>',
    '选*护眼*灯**甲*乙***  \n\\<name>',
  ],
  [
    '<p># 甲</p><p>1. 乙<b>丙</b>- 丁 a_b.png 3*4 a*b*c [1] C:\\品牌 https://a.cn/_x_</p>',
    '\\# 甲\n\n1. 乙**丙**- 丁 a_b.png 3*4 a*b*c [1] C:\\品牌 https://a.cn/_x_',
  ],
  [
    '<p>*限*新用户 __init__ `x` [甲](乙) ~~丙~~ &amp;lt; 单价US$、HK$</p>',
    '\\*限\\*新用户 \\_\\_init\\_\\_ \\`x\\` [甲\\](乙) \\~~丙\\~~ \\&lt; 单价US\\$、HK$',
  ],
  ['<p>10<sup>-6</sup> m<sup>2</sup> CO<sub>2</sub><sup>[1]</sup></p>', '10⁻⁶ m² CO₂[1]'],
  [
    '<p class="with-katex">设<span class="katex"><math><mi>x</mi><annotation>x_1\\,\\{a\\}</annotation></math><span>x</span></span>为</p>',
    '设$x_1\\,\\{a\\}$为',
  ],
  ['<h2><div>上<br>行</div>下</h2><a href="/x"><div>题</div></a>', '## 上 行\n\n下\n\n[题](/x)'],
  ['<a href="/x"><h3>题</h3><p>文</p></a><b><p>甲</p><p>乙</p></b>', '### 题\n\n文\n\n甲\n\n乙'],
  ['<table><thead><tr><th>名</th></tr></thead><tr><td>a|b</td></tr></table>', '| 名 |\n| --- |\n| a\\|b |'],
  [
    '<table><tr><td>一</td><td><ul><li>x</li><li>y</li></ul></td></tr><tr><td>二</td><td>z</td></tr></table>',
    '| 一 | -   x<br>-   y |\n| --- | --- |\n| 二 | z |',
  ],
  ['<table><tr><td><p>一</p><p>二</p></td></tr></table>', '一\n\n二'],
  ['<table><tr><td><h3>题</h3></td><td>文</td></tr></table>', '### 题\n\n文'],
  [
    '<table><tr><td><h3>题</h3></td><td>文</td></tr><tr><td>a</td><td>b</td></tr></table>',
    '| 题 | 文 |\n| --- | --- |\n| a | b |',
  ],
  [
    `<table><caption>报价</caption>
      <tr><th rowspan="2">型号</th><th colspan="2">价格</th><th rowspan="9">备注</th></tr>
      <tr><th>线上</th><th>线下</th></tr>
      <tr><td>A1</td><td align="right">99</td><td style="text-align: right">89</td></tr>
      <tr><td></td><td colspan="2"></td></tr>
      <tr><td>B2</td><td colspan="2">停售</td></tr></table>`,
    `报价\n
| 型号 | 价格 |  | 备注 |
| --- | ---: | ---: | --- |
|  | 线上 | 线下 |  |
| A1 | 99 | 89 |  |
| B2 | 停售 |  |  |`,
  ],
  [
    `<table><tr><td colspan="3"><table><tr><td>首页</td><td>产品</td></tr></table>分类</td></tr>
      <tr><td>分类二</td><td><h1>评测</h1>正文</td><td>广告位</td></tr><tr><td></td><td>版权所有</td></tr></table>`,
    '| 首页 | 产品 |\n| --- | --- |\n\n分类\n\n分类二\n\n# 评测\n\n正文\n\n广告位\n\n版权所有',
  ],
])('converts %s to Markdown', (html, markdown) => {
  expect(htmlToMarkdown(html)).toBe(markdown)
})
