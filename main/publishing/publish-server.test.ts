import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { computeDocId } from '../../common/doc-id'
import { extractJson, looksLikeFrontMatter, validatePlatformCode } from './publish-server'

test.each([
  [{}, null],
  [{ content: [] }, null],
  [{ content: [{ text: '[1,2]' }] }, [1, 2]],
  [{ content: [{ text: '{' }, { text: '}' }] }, {}],
  [{ content: [{ text: 'done' }, {}] }, 'done\n'],
])('a tool that answers %j gives %j', (reply, value) => {
  expect(extractJson(reply)).toEqual(value)
})

test.each([
  ['title: 净水器', true],
  ['一句话\n  _draft.no-1 \t: yes', true],
  ['- title: x\n1st: x\n标题: x\nA plain sentence.', false],
  ['title\n: x', false],
])('%j is front matter: %s', (block, expected) => {
  expect(looksLikeFrontMatter(block)).toBe(expected)
})

test('a document id is the digest of the path as it is given', async () => {
  for (const path of ['', '产品/净水器.md', 'knowledge/产品/净水器.md'])
    expect(await computeDocId(path)).toBe(createHash('sha256').update(path).digest('hex'))
})

test('a platform code is a text', () => {
  expect(() => validatePlatformCode('zhihu')).not.toThrow()
  for (const code of ['', 5, undefined]) expect(() => validatePlatformCode(code)).toThrow('平台 code 无效')
})
