// Builds the application and packs it as a release, with the feed file that offers it as an update. The folder
// `release` can be served as it is: the update server's address is its address.
// Options: --version=1.10.0 --notes="What is new" --out=FOLDER; VELMORA_UPDATE_PRIVATE_KEY names a PEM file to sign with.
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { preparePackages, root } from './setup.mjs'

await preparePackages()
const { buildPages, buildProcesses } = await import('./build.mjs')
const { packRelease } = await import('./pack-release.mjs')

const text = { type: 'string' }
const { values } = parseArgs({ options: { version: text, notes: text, out: text } })

await Promise.all([buildProcesses(), buildPages()])
const { archive, size } = await packRelease({ out: join(root, 'release'), ...values })
console.log(`${archive} (${(size / 1e6).toFixed(0)} MB)`)
