import { expect, test } from 'vitest'
import { replaceImageSources } from './markdown-images'

test.each([
  ['![a.png](a.png) and ![again]( a.png )', '![a.png]([a.png]) and ![again]( [a.png] )'],
  [
    '![](a.png "title") ![](<b c.png>) ![](d (1).png)',
    '![]([a.png] "title") ![](<[b c.png]>) ![]([d (1).png])',
  ],
  ['![图\\[1\\].png](a.png) ![图[1]](b.png)', '![图\\[1\\].png]([a.png]) ![图[1]]([b.png])'],
  [
    `<IMG data-src="x" SRC='a.png'> <img src="b.png">`,
    `<IMG data-src="x" SRC='[a.png]'> <img src="[b.png]">`,
  ],
  ['`![](a.png)`\n```\n![](a.png)\n```\n[link](a.png)', '`![](a.png)`\n```\n![](a.png)\n```\n[link](a.png)'],
])('replaces the image sources of %j', async (markdown, expected) => {
  expect(await replaceImageSources(markdown, async source => `[${source}]`)).toBe(expected)
})
