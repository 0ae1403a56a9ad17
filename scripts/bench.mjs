// Prints the figures of bench/*.ts beside their yardsticks. `npm run bench` runs all of them, `npm run bench NAME` those
// whose name contains NAME.
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { installBrowser, installPackages, root } from './setup.mjs'

installPackages()
installBrowser()

const { runnerImport } = await import('vite')
const { pageScripts } = await import('./page-scripts.mjs')
const wanted = process.argv[2] ?? ''
const names = readdirSync(join(root, 'bench')).filter(name => name.endsWith('.ts') && name.includes(wanted))
if (!names.length) {
  console.error(`No benchmark is called "${wanted}"`)
  process.exitCode = 1
}
for (const name of names) {
  console.log(`\n${name.replace(/\.ts$/, '')}`)
  const { module } = await runnerImport(join(root, 'bench', name), {
    configFile: false,
    logLevel: 'error',
    plugins: [pageScripts()],
  })
  await module.default()
}
