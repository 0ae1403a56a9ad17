// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { buildPaymentDocument } from './payment-form'

const build = (html: string) => buildPaymentDocument(html, ['https://*.pay.example', 'http://127.0.0.1:8000'])

test('only the action, the method and the named fields of the first form reach the frame', () => {
  const html = `<script>steal()</script><img src=x onerror="steal()">
    <form action=" \`https://a.pay.example/go?a=1&amp;b=2\` " method="POST" onsubmit="steal()" target="_top">
      <input name="action" value='"><script>steal()</script>' onfocus="steal()" autofocus>
      <textarea name="submit">二</textarea><input value="unnamed"><input type="submit" formaction="https://evil.example">
    </form><form action="https://b.pay.example"><input name="second"></form>`
  expect(build(html)).toBe(
    '<form action="https://a.pay.example/go?a=1&amp;b=2" method="post">' +
      '<input type="hidden" name="action" value="&quot;&gt;&lt;script&gt;steal()&lt;/script&gt;">' +
      '<input type="hidden" name="submit" value="二"></form>',
  )
})

test.each([
  ['http://127.0.0.1:8000/cashier', true],
  ['http://127.0.0.1:8001/cashier', false],
  ['http://a.pay.example/', false],
  ['https://evilpay.example/', false],
  ['https://a.pay.example.evil.example/', false],
  ['https://a.pay.example@evil.example/', false],
  ['javascript://a.pay.example/%0Asteal()', false],
  ['/index.html', false],
])('the action %s is allowed: %s', (action, isAllowed) => {
  expect(!!build(`<form action="${action}"></form>`)).toBe(isAllowed)
})
