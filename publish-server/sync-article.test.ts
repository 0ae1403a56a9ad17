import { expect, test } from 'vitest'
import { startPlatform } from '../service/testing'
import type { Platform, PlatformAdapter } from './platforms'
import { putPicturesBack, takeOutPictures } from './received-pictures'
import { syncArticle } from './sync-article'
import { wholeLines } from './whole-lines'

const LIMIT_BYTES = 20 * 1024 * 1024

test('pictures up to 20 MB are uploaded, and the others are named, without their data', async () => {
  const site = await startPlatform(({ url }, response) => {
    const [, status, type, bytes] = url!.split('/')
    response.writeHead(Number(status), { 'Content-Type': `image/${type}`.replace('image/html', 'text/html') })
    response.end(Buffer.alloc(Number(bytes)))
  })
  const uploads: string[] = []
  const posts: object[] = []
  const adapter: PlatformAdapter = {
    maxCovers: 1,
    findUsername: async () => '小禾',
    async uploadPicture({ type, bytes }) {
      uploads.push(`${type} ${bytes.length}`)
      return `/pictures/${bytes.length}`
    },
    async post(article) {
      posts.push(article)
      return { platformArticleId: '1', publishUrl: 'https://a.test/1' }
    },
  }
  const address = (path: string) => new URL(path, site).href
  const [large, tooLarge, page, missing] = [
    `/200/png/${LIMIT_BYTES}`,
    `/200/png/${LIMIT_BYTES + 1}`,
    '/200/html/5',
    '/404/png/6',
  ].map(address)
  const unreadable = `data:image/png,${'x'.repeat(300)}`
  const picture = 'data:image/PNG;base64,AAAA'
  const request = {
    title: '标题',
    tags: ['护眼'],
    content: [picture, large, tooLarge, page, missing, unreadable].map(source => `![](${source})`).join('\n'),
    coverImages: [picture, picture],
    platforms: [{ code: 'site', cookies: [] }],
  }
  const [result] = await syncArticle(request, [
    { code: 'site', name: '平台', adapter } as unknown as Platform,
  ])
  expect(uploads).toEqual(['image/png 3', `image/png ${LIMIT_BYTES}`, 'image/png 3'])
  const sources = ['/pictures/3', `/pictures/${LIMIT_BYTES}`, tooLarge, page, missing, '']
  expect(posts).toEqual([
    {
      title: '标题',
      tags: ['护眼'],
      content: sources.map(source => `![](${source})`).join('\n'),
      covers: ['/pictures/3'],
    },
  ])
  const { imageFailures, ...posted } = result
  expect(posted).toEqual({
    platformCode: 'site',
    success: true,
    type: 'published',
    username: '小禾',
    platformArticleId: '1',
    publishUrl: 'https://a.test/1',
  })
  expect(new Map(imageFailures!.map(({ source, message }) => [source, message]))).toEqual(
    new Map([
      [tooLarge, '图片超过 20MB'],
      [page, '这个地址没有返回图片'],
      [missing, '这个地址没有返回图片'],
      [unreadable.slice(0, 200), '找不到这张图片，或不支持它的格式'],
    ]),
  )
})

test('messages are passed on whole, however they are cut into chunks', async () => {
  async function* chunks() {
    for (const text of ['一', '二', '三\n四', '五\n六\n', '七\n', '八']) yield Buffer.from(text)
  }
  const lines: string[] = []
  for await (const piece of wholeLines(chunks())) lines.push(piece.toString())
  expect(lines).toEqual(['一二三\n', '四五\n六\n', '七\n'])
})

test('pictures are taken out of messages and put back unchanged, however they are cut into chunks', async () => {
  const picture = 'a+/9'.repeat(20_000)
  const data = `data:image/png;base64,${picture}`
  const message = `{"一":"![](${data}==) ;base64,ab= ;base","二":"${data}","三":"${data}"}\n`
  const bytes = Buffer.from(message.repeat(2))
  const firstPicture = bytes.indexOf(picture)
  const cuts = [
    0,
    firstPicture - 3,
    firstPicture,
    firstPicture + 5,
    firstPicture + picture.length,
    bytes.length,
  ]
  for (const size of [7, 4099, bytes.length]) {
    async function* chunks() {
      for (const [index, start] of cuts.slice(0, -1).entries())
        for (let at = start; at < cuts[index + 1]; at += size)
          yield bytes.subarray(at, Math.min(at + size, cuts[index + 1]))
    }
    const pieces: Buffer[] = []
    for await (const piece of takeOutPictures(chunks())) pieces.push(piece)
    const text = Buffer.concat(pieces).toString()
    const marks = text.match(/picture-[\w-]+/g)!
    expect([marks.length, new Set(marks).size, text.replaceAll(/picture-[\w-]+/g, '').length < 400]).toEqual([
      6,
      4,
      true,
    ])
    expect(putPicturesBack(text) === message.repeat(2)).toBe(true)
  }
})
