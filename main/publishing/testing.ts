import { mkdirSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { build } from 'vite'
import { fetchWithLocalhost } from '../../common/localhost-fetch'
import type { Cookie } from '../../runtime/types'
import { nodeProcess } from '../../scripts/build.mjs'
import { MCP_SERVER_ENTRY } from './publish-server'

/** Bundles the publishing server to its place below an application folder. */
export async function buildPublishServer(appPath: string) {
  const entry = join(appPath, MCP_SERVER_ENTRY)
  mkdirSync(appPath, { recursive: true })
  writeFileSync(join(appPath, 'package.json'), '{"type":"module"}')
  await build(nodeProcess('publish-server/start.ts', dirname(entry), basename(entry)))
}

/** Signs up on a practice content platform through its form, and returns the login cookie. */
export async function signUpOnPlatform(loginUrl: string, name: string) {
  const response = await fetchWithLocalhost(new URL('/signup', loginUrl), {
    method: 'POST',
    body: new URLSearchParams({ name, password: 'correct horse' }).toString(),
    redirect: 'manual',
  })
  const [, cookieName, value] = /^(\w+)=([^;]+)/.exec(response.headers.get('set-cookie')!)!
  return { name: cookieName, value, domain: new URL(loginUrl).hostname, path: '/', httpOnly: true } as Cookie
}
