import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { computeDocId } from '../../common/doc-id'
import { childPath, KNOWLEDGE_ROOT } from '../../common/knowledge-path'
import { extractJson } from './publish-server'

test.each([
  [{}, null],
  [{ content: [] }, null],
  [{ content: [{ text: '[1,2]' }] }, [1, 2]],
  [{ content: [{ text: '{' }, { text: '}' }] }, {}],
  [{ content: [{ text: 'done' }, {}] }, 'done\n'],
])('the tool result %j is parsed as %j', (reply, value) => {
  expect(extractJson(reply)).toEqual(value)
})

test('a document id is the digest of the path below the knowledge folder', async () => {
  for (const path of ['产品/净水器.md', 'knowledge/净水器.md'])
    expect(computeDocId(childPath(KNOWLEDGE_ROOT, path))).toBe(
      createHash('sha256').update(path).digest('hex'),
    )
})
