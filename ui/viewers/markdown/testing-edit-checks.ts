import { expect } from 'vitest'
import { BlockSources } from './block-sources'
import { findCommonEnds } from './changed-blocks'
import { describe, isBlank } from './write-markdown'

/** A document with everything that Markdown offers. */
export const EVERYTHING = `---
title: 小学生台灯怎么选
---
标题
===
第一段有**粗体：**与*斜体*，~~旧价~~ \`lux\`、[链接](https://a.cn "提示")和公式 $E = mc^2$。H<sub>2</sub>O[^1]
第二行，30cm*20cm，[引用][a]

*   甲
*   乙
    1. 丙
    2. 丁

- [ ] 待办
- [x] 已办

> 引用的话
>
> - 其中的列表

| 时间 | 色温 |
| :-: | --- |
| 下午 | **4000** K<br>左右 |

\`\`\`js
const lamp = 500
\`\`\`

$$
\\frac{1}{3}
$$

<div align="center">居中</div>

![图](https://a.cn/b.png)

[a]: https://a.cn/a

[^1]: 脚注
`

/** Returns a function that gives whole numbers below a limit. The same seed gives the same numbers. */
export function createRandom(seed: number) {
  let state = seed
  const random = (limit: number) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff
    return Math.floor((state / 2 ** 31) * limit)
  }
  return { random, choose: <T>(values: readonly T[]) => values[random(values.length)], seed: () => state }
}

/** Describes what a file shows when it is opened. */
async function describeFile(text: string) {
  const document = await new BlockSources().read(text, async () => {})
  return document.children.filter(node => !isBlank(node)).map(describe)
}

/** HTML that the user has broken is text, and the other way round. */
const normalize = (blocks: string[]) =>
  blocks
    .join('\n')
    .replaceAll('"type":"asWritten"', '"type":"text"')
    .replaceAll('"}],[{"type":"text","value":"', '')
    .replace(/(?<=\\n|"value":") +(?=<)/g, '')
    .replace(/{"type":"paragraph"},\[\[({"type":)"text"(,"value":"<(?:[^"\\]|\\.)*"})\]\]/g, '$1"html"$2')

/**
 * A list that gets next to another one needs another marker, and no indentation. Code after a list needs fences. Rules
 * of any length look the same.
 */
const withoutMarkers = (text: string) =>
  text
    .replace(/^[ \t]*```(\r?\n|$)/gm, '')
    .replace(/^-{3,}/gm, '---')
    .replace(/^[ \t]*[*+-](?= |$)/gm, '-')
    .replace(/^(\d+)\)/gm, '$1.')
    .replace(/^[ \t]+/gm, '')

export interface Edit {
  before: string
  after: string
  /** What the editor showed. */
  shownBefore: string[]
  shown: string[]
  /** A source is read anew when the caret leaves it. */
  isInSource: boolean
}

/** Checks that an edit changed nothing but the blocks that it touched, and that the file reads as it was shown. */
export async function checkFile({ before, after, shownBefore, shown, isInSource }: Edit, history: string) {
  if (isInSource) return
  const sources = new BlockSources()
  const texts = sources.pieces(await sources.read(before, async () => {})).map(({ text }) => text)
  const { start, end } = findCommonEnds(shownBefore, shown)
  const top = before.slice(0, before.length - texts.join('').length)
  // The blank lines next to a changed block may change with it.
  const head = withoutMarkers((top + texts.slice(0, start).join('')).trimEnd())
  const tail = withoutMarkers(texts.slice(texts.length - end).join(''))
  const file = withoutMarkers(after)
  expect([file.slice(0, head.length), file.slice(file.length - tail.length)], history).toEqual([head, tail])
  expect(normalize(await describeFile(after)), history).toBe(normalize(shown))
}
