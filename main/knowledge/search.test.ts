import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest'
import type { FileMatches, KnowledgeHit } from '../../common/knowledge-records'
import { startTestModel, temporaryFolder } from '../../service/testing'
import type { Turn } from '../../service/testing-model'
import { setActiveAccountId } from '../accounts/active-account'
import { TokenStore } from '../accounts/token-store'
import { extractSnippet } from './passage-search'
import { BRAND, buildThreads, OTHER_BRAND, openTestKnowledge, type TestKnowledge } from './testing'

let programDir: string
let base: TestKnowledge
beforeAll(async () => void (programDir = await buildThreads('main/knowledge/line-search-thread.ts')))
afterAll(() => rmSync(programDir, { recursive: true }))
beforeEach(() => void (base = openTestKnowledge({ programDir })))
afterEach(() => {
  vi.unstubAllEnvs()
  return base.close()
})

const search = async (input: object): Promise<KnowledgeHit[]> => (await base.ask('search', input)).data
const titles = async (input: object) => (await search(input)).map(hit => hit.title).join(' ')

describe('full-text search', () => {
  test.each([
    [{ query: '反渗透' }, 'a b'],
    [{ query: '滤芯　反渗透' }, 'a'],
    [{ query: '滤芯' }, 'c a'],
    [{ query: '"Pro"' }, 'b'],
    [{ query: 'élan' }, 'c'],
    [{ query: '反渗透', limit: 1 }, 'a'],
    [{ query: '反渗透', limit: 0 }, ''],
    [{ query: '反渗透', tags: ['产品'] }, 'a b'],
    [{ query: ' ' }, ''],
  ])('%j finds "%s"', async (input, found) => {
    await base.create('b.md', '型号 "pro" 使用反渗透技术')
    await base.create('a.md', '反渗透滤芯，反渗透膜，反渗透')
    await base.create('c.md', '更换滤芯 ÉLAN')
    await base.create('d.md', '反渗透滤芯', OTHER_BRAND)
    expect(await titles(input)).toBe(found)
  })

  test.each(['海拔三千米', '海拔'])('returns one result with the passage that holds %s', async query => {
    const filler = '这是一句普通的话。'.repeat(300)
    await base.create('long.md', `${filler}在海拔三千米处测试。${filler}又在海拔三千米处测试。${filler}`)
    const hits = await search({ query })
    expect(hits).toMatchObject([{ id: 'knowledge/long.md', content_snippet: expect.stringContaining(query) }])
    expect(hits[0].content_snippet.length).toBeLessThanOrEqual(2000)
  })

  test.each(['海拔三千米', '海拔'])('a long document full of %s hides no other', async query => {
    await base.create('long.md', `${query}，`.repeat(20_000))
    for (const name of ['a', 'b']) await base.create(`${name}.md`, `${'别的话。'.repeat(300)}${query}`)
    expect((await titles({ query })).split(' ').sort()).toEqual(['a', 'b', 'long'])
  })

  test('puts the best document first, and the newest of equally good ones', async () => {
    const priceList = (year: number, price: number) =>
      `# ${year} 年价格表\n\n| 型号 | 价格 |\n|---|---|\n| L3 Pro | ${price} 元 |\n| L5 | ${price + 800} 元 |\n`
    await base.create('周报.md', `${'本周回答平稳。'.repeat(90)}有人问到价格。`)
    await base.create('旧价格.md', priceList(2025, 2699))
    await base.create('新价格.md', `${priceList(2026, 2899)}| L7 | 5299 元 |\n`)
    await base.create('月报.md', `${'本月回答平稳。'.repeat(90)}有人问到价格。`)
    for (const query of ['价格', '价格表']) expect(await titles({ query, limit: 2 })).toBe('新价格 旧价格')
  })

  test('finds the document that a query means, however the query is written', async () => {
    const documents = {
      公司简介:
        '# 清源科技\n\n清源科技有限公司成立于 2012 年，总部在杭州，专注家用净水。\n\n客服热线：400-820-1234。',
      价格表: '# 净水器价格\n\n| 型号 | 零售价 |\n|---|---|\n| L3 Pro | 2899 元 |\n| L5 Max | 3699 元 |',
      售后政策: '# 售后政策\n\n签收后七天内无理由退货，运费由我们承担。整机质保三年，全国联保。',
      滤芯说明: '# 滤芯更换周期\n\nPP 棉每 6 个月换一次，RO 膜每 24 个月换一次。不及时更换会影响出水。',
      竞品对比: '# 与沁泉的对比\n\n沁泉 S1 的通量是 600G，废水比 2:1，噪音较大。',
      安装指南: '# 安装指南\n\n厨下需要预留 40 厘米的空间和一个三孔插座，师傅上门安装约一小时。',
    }
    for (const [name, text] of Object.entries(documents)) await base.create(`${name}.md`, text)
    const found: Record<string, string> = {}
    const wanted = {
      '"退货政策"': '售后政策',
      '价格, 零售价, 报价': '价格表',
      'L3 Pro OR L5 Max 多少钱': '价格表',
      L3Pro价格: '价格表',
      '保修 质保 售后': '售后政策',
      怎么退货: '售后政策',
      滤芯多久更换一次: '滤芯说明',
      'RO膜 寿命': '滤芯说明',
      清源科技客服电话: '公司简介',
      '公司地址、成立时间': '公司简介',
      '竞品 沁泉 优缺点': '竞品对比',
      '“废水比” AND “通量”': '竞品对比',
      '上门安装费用？': '安装指南',
    }
    for (const query of Object.keys(wanted)) found[query] = (await search({ query }))[0]?.title
    expect(found).toEqual(wanted)
    expect(await titles({ query: '融资 估值' })).toBe('')

    for (const week of [1, 2, 3]) await base.create(`第${week}周.md`, '清源科技的提及率平稳。')
    expect(await titles({ query: '清源科技 成立时间 总部 融资' })).toBe('公司简介')
    expect(await titles({ query: '退货 OR 通量' })).toBe('竞品对比 售后政策')
  })

  test('finds a document by its name, which keeps no other from being found', async () => {
    const documents = {
      会员日福利: '满 2000 元减 200 元。',
      会员日福利2025: '满 1000 元减 50 元。',
      通知: '会员日福利从周一开始。',
      水质: '北方的水容易结垢。',
      软水机: '热水器少结垢。',
      常见问题: '怎么换滤芯？',
    }
    for (const [name, text] of Object.entries(documents)) await base.create(`${name}.md`, text)
    expect(await titles({ query: '会员日福利', limit: 1 })).toBe('会员日福利')
    for (const query of ['会员日福利是什么？', '"会员日福利.md"', '会员日福利 周一'])
      expect((await titles({ query })).split(' ')).toContain('会员日福利')
    expect((await titles({ query: '常见问题 结垢' })).split(' ')).toHaveLength(3)
  })

  test('an excerpt marks its terms and shows where it was cut', () => {
    expect(extractSnippet('A.b mark', ['a.b', 'mark'], 200)).toBe('<mark>A.b</mark> <mark>mark</mark>')
    const side = 'x'.repeat(50)
    expect(extractSnippet(`y${side}词${side}y`, ['词'], 200)).toBe(`...${side}<mark>词</mark>${side}...`)
  })
})

describe('semantic search', () => {
  const widened = '{"note":[],"keywords":["优势","卖点","特色"]}'

  test.each<[string, Turn[], string]>([
    ['follows the ranking', [widened, '{"ranked":[2,2,0,99,"1"]}'], 'c a'],
    ['keeps keyword order when the ranking fails', [widened, 'no JSON'], 'a b c'],
    ['searches the plain query when widening fails', [{ status: 500 }], 'a'],
  ])('%s', async (_, script, found) => {
    const model = await startTestModel(script, { asProxy: true })
    vi.stubEnv('VELMORA_LLM_PROXY_URL', model.url)
    const token = `x.${Buffer.from('{"exp":9999999999}').toString('base64url')}.x`
    new TokenStore(base.userDataDir, 'owner').setAccessToken(token)
    setActiveAccountId(base.userDataDir, 'owner')
    for (const [name, text] of Object.entries({ c: '特色', b: '卖点', a: '优势' }))
      await base.create(`${name}.md`, text)

    expect(await titles({ query: '优势', semantic: true, runId: 'run' })).toBe(found)
    expect(model.requests).toHaveLength(script.length)
    expect(model.requests[0]).toMatchObject({
      headers: { authorization: `Bearer ${token}` },
      body: { temperature: 0.3, max_tokens: 200, velmora_run_id: 'run', velmora_brand_id: BRAND },
    })
  })
})

describe('line search', () => {
  const findLines = (input: object) => base.ask('globalSearch', input)
  const neverEnding = { query: '(a+)+$', useRegex: true }

  test('follows the rules of the query and marks the matches', async () => {
    base.write('b/Notes.MD', 'concatenate\r\nCat-like cat\nx#tag y\n#tagged a.b axb')
    base.write('a.txt', '品牌 cat')
    base.write('c.txt', '\ufeffé\nÉ\n')
    for (const path of ['.hidden/a.md', 'a.pdf']) base.write(path, 'cat')
    for (const [input, found] of [
      [{ query: 'cat' }, 'a 1:3-6 Notes 1:3-6 2:0-3,9-12'],
      [{ query: 'cat', limit: 2 }, 'a 1:3-6 Notes 1:3-6'],
      [{ query: '^.', useRegex: true, limit: 5 }, 'a 1:0-1 Notes 1:0-1 2:0-1 c 1:0-1 2:0-1'],
      [{ query: 'Cat', caseSensitive: true }, 'Notes 2:0-3'],
      [{ query: 'cat', wholeWord: true }, 'a 1:3-6 Notes 2:0-3,9-12'],
      [{ query: '#tag', wholeWord: true }, 'Notes 3:1-5'],
      [{ query: '品牌 CAT' }, 'a 1:0-6'],
      [{ query: '牌cat' }, 'a 1:1-6'],
      [{ query: 'a.b' }, 'Notes 4:8-11'],
      [{ query: 'ate$|ax', useRegex: true }, 'Notes 1:8-11 4:12-14'],
      [{ query: 'q?a[*b]*\\.b+', useRegex: true }, 'Notes 4:8-11'],
      [{ query: 'É' }, 'c 1:0-1 2:0-1'],
    ] as const) {
      const files: FileMatches[] = (await findLines(input)).data.data
      const lines = ({ matches }: FileMatches) =>
        matches.map(({ lineNumber, marks }) => `${lineNumber}:${marks.map(mark => mark.join('-'))}`)
      expect(files.flatMap(file => [file.title, ...lines(file)]).join(' ')).toBe(found)
    }
    const found = { itemId: 'knowledge/c.txt', filePath: 'knowledge/c.txt', title: 'c' }
    const matches = [
      { lineNumber: 1, lineContent: 'é', marks: [[0, 1]] },
      { lineNumber: 2, lineContent: 'É', marks: [[0, 1]] },
    ]
    expect((await findLines({ query: 'É' })).data).toEqual({ success: true, data: [{ ...found, matches }] })
    expect((await findLines({ query: ' ' })).data).toEqual({ success: true, data: [] })
    const invalid = await findLines({ query: 'a)(b', useRegex: true })
    expect(invalid.error).toMatchObject({ code: 'validation', message: 'INVALID_REGEX' })
  })

  test('finds lines in large files of any encoding', async () => {
    const inGbk = Buffer.alloc(10_000_000, 'd6d0cec40a', 'hex')
    base.write('a.txt', Buffer.concat([inGbk, Buffer.from('Cat')]))
    base.write('b.json', `${'中'.repeat(3_000_000)}cat`)
    base.write('c.md', 'a\ncat')
    const files: FileMatches[] = (await findLines({ query: 'cat' })).data.data
    expect(files.map(({ title, matches }) => [title, matches.map(match => match.lineNumber)])).toEqual([
      ['a', [2_000_001]],
      ['b', [1]],
      ['c', [2]],
    ])
  })

  test('says why its thread has ended, and starts another one for the next search', async () => {
    const programDir = temporaryFolder()
    writeFileSync(join(programDir, 'line-search-thread.js'), "throw new Error('no memory')")
    const broken = openTestKnowledge({ programDir })
    for (const query of ['a', 'b'])
      expect((await broken.ask('globalSearch', { query })).error?.message).toBe('no memory')
    await broken.close()
  })

  test('ends a pattern that never finishes, and the next search works', async () => {
    base.write('a.md', `${'a'.repeat(5000)}!`)
    expect((await findLines(neverEnding)).error?.message).toBe('WorkerDeadlockError')
    expect((await findLines({ query: '!' })).data.data).toHaveLength(1)
  })

  test('a newer search replaces a pending one, even one that holds the thread', async () => {
    base.write('a.md', `${'a'.repeat(5000)}!`)
    await findLines({ query: '!' })
    const first = findLines(neverEnding)
    await new Promise(resolve => setTimeout(resolve, 100))
    const second = findLines({ query: '!' })
    await first
    expect((await second).data.data).toHaveLength(1)
    const replies = await Promise.all(['a', 'b'].map(query => findLines({ query })))
    expect(replies.map(({ data }) => data)).toEqual([
      { success: false, aborted: true },
      { success: true, data: [] },
    ])
  })

  test('lets a slow search finish while it gives signs', async () => {
    base.write('a.md', `${`${'a'.repeat(17)}!\n`.repeat(1500)}a`)
    expect((await findLines(neverEnding)).data.data[0].matches).toMatchObject([{ lineNumber: 1501 }])
  })
})
