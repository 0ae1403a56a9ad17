// Fails on an import that crosses a process boundary or goes upwards through the layers of the main process.
import { readdirSync, readFileSync } from 'node:fs'
import { join, posix, sep } from 'node:path'
import { root } from './page-scripts.mjs'

const allowed = {
  common: [],
  runtime: [],
  main: ['common', 'runtime'],
  bridge: ['common', 'runtime'],
  ui: ['common'],
  worker: ['common'],
  service: ['common'],
  'publish-server': ['common'],
}
/** The other folders of the main process build on these. */
const bottomLayers = ['main/base/', 'main/browser-scripts/']
const importOf = /(?:from|import)\s*\(?\s*'(\.[^']*)'/g

/** Returns the rule that the import breaks, if any. Both paths are relative to the repository. */
function brokenRule(file, target) {
  const [folder] = file.split('/')
  const [targetFolder] = target.split('/')
  if (targetFolder !== folder && !allowed[folder].includes(targetFolder))
    return `${folder}/ may import only ${allowed[folder].join(', ') || 'its own files'}`
  const layer = bottomLayers.find(layer => file.startsWith(layer))
  if (layer && targetFolder === 'main' && !target.startsWith(layer))
    return `${layer} imports no other folder of main/`
  if (target.startsWith('main/app/') && !file.startsWith('main/app/') && file !== 'main/start.ts')
    return 'only main/start.ts imports main/app/'
}

for (const folder of Object.keys(allowed))
  for (const name of readdirSync(join(root, folder), { recursive: true })) {
    const file = join(folder, name).replaceAll(sep, '/')
    if (!/\.tsx?$/.test(file) || /\.test\.tsx?$|(^|\/)testing[^/]*$/.test(file)) continue
    for (const [, target] of readFileSync(join(root, file), 'utf8').matchAll(importOf)) {
      const rule = brokenRule(file, posix.join(posix.dirname(file), target))
      if (!rule) continue
      console.error(`${file} imports ${target}: ${rule}`)
      process.exitCode = 1
    }
  }
