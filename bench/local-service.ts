import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { build } from 'vite'
import { nodeProcess } from '../scripts/build.mjs'
import { root } from '../scripts/page-scripts.mjs'
import { report } from './support/report'

const bareServer = `
  import { createServer } from 'node:http'
  const server = createServer((_, response) => response.end('{}'))
  server.listen(0, '127.0.0.1', () => console.log('http://127.0.0.1:' + server.address().port))
`

/** Measures the idle local service against a Node.js process that only serves HTTP. */
export default async function localService() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-service-'))
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'))
  await build(nodeProcess('service/start.ts', folder, 'service.mjs'))
  writeFileSync(join(folder, 'bare.mjs'), bareServer)
  const programs = {
    'local service': ['service.mjs', `--data=${join(folder, 'data')}`, '--port=0'],
    'bare HTTP server': ['bare.mjs'],
  }

  const runs: Record<string, { ms: number; megabytes: number }[]> = {}
  for (let round = 0; round < 6; round++)
    for (const [name, args] of Object.entries(programs))
      (runs[name] ??= []).push(await startOnce(folder, args))
  for (const [name, [, ...measured]] of Object.entries(runs)) {
    const ms = Math.min(...measured.map(({ ms }) => ms))
    const megabytes = Math.min(...measured.map(({ megabytes }) => megabytes))
    report(name, `first reply after ${ms.toFixed(0)} ms, ${megabytes.toFixed(0)} MB at rest`)
  }
  rmSync(folder, { recursive: true })
}

async function startOnce(folder: string, args: string[]) {
  const start = performance.now()
  const child = spawn(process.execPath, args, { cwd: folder, stdio: ['ignore', 'pipe', 'inherit'] })
  const [output] = await once(child.stdout, 'data')
  const [url] = String(output).match(/http:[^\s']+/)!
  await (await fetch(`${url}/api/v1/auth/me`)).text()
  const ms = performance.now() - start
  await sleep(500)
  const kilobytes = Number(execFileSync('ps', ['-o', 'rss=', '-p', String(child.pid)], { encoding: 'utf8' }))
  child.kill()
  await once(child, 'exit')
  return { ms, megabytes: kilobytes / 1024 }
}
