// Runs the benchmarks in bench/ and ends with one table of their results. `npm run bench NAME...` runs only those
// whose file name contains one of the names.
import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import {
  buildIfChanged,
  giveUp,
  installBrowser,
  installVirtualDisplay,
  preparePackages,
  root,
} from './setup.mjs'

const folder = join(root, 'bench')
const all = readdirSync(folder).filter(file => file.endsWith('.ts'))
const wanted = process.argv.slice(2)
const unknown = wanted.find(name => !all.some(file => file.includes(name)))
if (unknown) giveUp(`No benchmark is called "${unknown}".`)
const files = wanted.length ? all.filter(file => wanted.some(name => file.includes(name))) : all

await preparePackages()
await installBrowser()
// "xrdb" sets the scale of a virtual display.
if (process.platform === 'linux') await installVirtualDisplay('xrdb')
await buildIfChanged()

const { createServer, createServerModuleRunner } = await import('vite')
const { pageScripts } = await import('./page-scripts.mjs')
const server = await createServer({
  root,
  configFile: false,
  logLevel: 'error',
  plugins: [pageScripts()],
  server: { middlewareMode: true, ws: false, watch: null },
  optimizeDeps: { noDiscovery: true },
})
const runner = createServerModuleRunner(server.environments.ssr, { hmr: false })
const { report, takeReported } = await runner.import(join(folder, 'support/report.ts'))

const rows = [['Benchmark', 'Figure', 'Result']]
for (const file of files) {
  const name = basename(file, '.ts')
  console.log(`\n${name}`)
  try {
    const benchmark = await runner.import(join(folder, file))
    await benchmark.default()
  } catch (error) {
    console.error(error)
    report('FAILED', String(error).split('\n')[0])
    process.exitCode = 1
  }
  rows.push(...takeReported().map(({ figure, result }, index) => [index ? '' : name, figure, result]))
}
await server.close()

const widthOf = column => Math.max(...rows.map(row => row[column].length))
console.log()
for (const [name, figure, result] of rows)
  console.log(`${name.padEnd(widthOf(0))}  ${figure.padEnd(widthOf(1))}  ${result}`)
