import { expect, test } from 'vitest'
import type { Cookie, Partition } from '../../runtime/types'
import { PlatformSignIns } from './platform-sign-ins'

test('a cookie change is reported for the platform with the most specific host', () => {
  let change!: (domain: string, removed?: boolean) => void
  const partition = {
    onCookieChanged(listener) {
      change = (domain, removed = false) => listener({ cookie: { domain, name: 'sid' } as Cookie, removed })
      return () => {}
    },
  } as Partition
  const signIns = new PlatformSignIns()
  const changes: unknown[] = []
  signIns.watch(partition, ({ platform, domain, removed }) => changes.push([platform, domain, removed]))

  change('a.cn')
  signIns.setPlatforms([
    { code: 'a', host: 'a.cn' },
    { code: 'blog', host: 'blog.a.cn' },
    { code: 'without host' },
  ])
  for (const domain of ['', 'aa.cn', 'cn.com']) change(domain)
  expect(changes).toEqual([])

  change('www.a.cn')
  change('blog.a.cn', true)
  change('.a.cn')
  expect(changes).toEqual([
    ['a', 'www.a.cn', false],
    ['blog', 'blog.a.cn', true],
    ['blog', '.a.cn', false],
  ])
})
