// @vitest-environment jsdom
import { expect, test } from 'vitest'
import type { Brand } from '../../../common/schemas/brands'
import { splitMarkdown } from '../../kit/markdown-parsing'
import { elapse, show } from '../testing'

const { AnswerMarkdown } = await import('./answer-markdown')
const { useWorkspaceStore } = await import('../../workspace-store')

const draw = async (markdown: string) => (await show(<AnswerMarkdown markdown={markdown} />)).container
const textsOf = (answer: HTMLElement, selector: string) =>
  [...answer.querySelectorAll(selector)].map(element => element.textContent)

test('HTML stays text, and only web addresses become links', async () => {
  const answer = await draw(
    '文字 <img src=x onerror="alert(1)"> [一](javascript:alert(1)) [二](file:///etc/passwd) [三](velmora://x) ![四](file:///a.png) ' +
      '[五](https://a.cn) [六](//b.cn)',
  )
  expect(answer.textContent).toBe('文字 <img src=x onerror="alert(1)"> 一 二 三 四 五 六')
  expect([...answer.querySelectorAll('a, img')].map(link => link.getAttribute('href'))).toEqual([
    'https://a.cn',
    'https://b.cn',
  ])
})

test("Chinese bold text, ranges and line breaks in tables are drawn as meant, and the brand's names are marked", async () => {
  useWorkspaceStore.setState({ currentBrand: { name: '禾烛', aliases: ['HZ', 'C++'] } as Brand })
  const answer = await draw('**优点：**禾烛（hz）售价 3~5 元或 8~9 元，50Hz，C++\n\n|甲|\n|-|\n|一<br>二|')
  expect(textsOf(answer, 'strong, del')).toEqual(['优点：'])
  expect(textsOf(answer, 'mark')).toEqual(['禾烛', 'hz', 'C++'])
  expect(answer.querySelectorAll('td br')).toHaveLength(1)
})

test('a long answer is drawn completely, without splitting its code blocks and lists', async () => {
  const markdown = `\`\`\`\n${'code\n\n'.repeat(1000)}\`\`\`\n\n段落\n\n${'1. 一项很长的内容\n\n'.repeat(400)}结束`
  expect(splitMarkdown(markdown)).toHaveLength(3)
  const answer = await draw(markdown)
  await elapse(20)
  const blocks = answer.querySelectorAll('.markdown-section > *')
  expect([...blocks].map(block => block.tagName)).toEqual(['PRE', 'P', 'OL', 'P'])
})

test.each([
  ['paragraphs', '一\n二\n\n三', 2],
  ['a list with gaps', '1. 一\n\n2. 二\n\n   它的说明\n\n3) 三\n\n结束', 2],
  ['two kinds of blocks without a gap', '# 一\n二\n- 三', 1],
  ['a fence inside a list', '- ```\n\n一\n\n```\n\n二', 2],
  ['a long fence around a short one', '````\n```\n\n一\n```\n\n二\n````\n\n三', 2],
  ['a line that only looks like a fence', '```一```\n\n二', 2],
  ['a tilde fence', '~~~\n```\n\n一\n~~~\n\n二', 2],
  ['a link whose address stands below', '[一][a]\n\n二\n\n [a]: https://a.cn', 1],
])('%s: %j gives %i parts', (_, markdown, count) => {
  const parts = splitMarkdown(markdown, 0)
  expect(parts).toHaveLength(count)
  expect(parts.join('').trimEnd()).toBe(markdown)
})

test.each(['> ', '1. ', '+ ', '[^1]: '])(
  'a model that repeats %j endlessly gives plain text',
  async marker => {
    const answer = await draw(`答案\n\n${marker.repeat(3000)}`)
    await elapse(20)
    expect(answer.textContent).toContain(marker.repeat(3000).trim())
  },
)
