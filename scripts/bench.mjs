// Runs the benchmarks in bench/ and prints each result next to its baseline. `npm run bench NAME` runs only those
// whose name contains NAME.
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { installBrowser, installPackages, root } from './setup.mjs'

installPackages()
installBrowser()

const { createServer, createServerModuleRunner } = await import('vite')
const { pageScripts } = await import('./page-scripts.mjs')
const wanted = process.argv[2] ?? ''
const names = readdirSync(join(root, 'bench')).filter(name => name.endsWith('.ts') && name.includes(wanted))
if (!names.length) {
  console.error(`No benchmark is called "${wanted}"`)
  process.exitCode = 1
}
const server = await createServer({
  root,
  configFile: false,
  logLevel: 'error',
  plugins: [pageScripts()],
  server: { middlewareMode: true, ws: false, watch: null },
  optimizeDeps: { noDiscovery: true },
})
const runner = createServerModuleRunner(server.environments.ssr, { hmr: false })
for (const name of names) {
  console.log(`\n${name.replace(/\.ts$/, '')}`)
  const benchmark = await runner.import(join(root, 'bench', name))
  await benchmark.default()
}
await server.close()
