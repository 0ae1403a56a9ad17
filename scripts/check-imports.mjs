// Refuses imports that cross a process boundary: each folder may import only from the folders named here.
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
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
const importOf = /(?:from|import)\s*\(?\s*'(\.[^']*)'/g

let crossings = 0
for (const [folder, targets] of Object.entries(allowed).filter(([folder]) => existsSync(join(root, folder))))
  for (const name of readdirSync(join(root, folder), { recursive: true })) {
    const file = join(folder, name)
    if (!/\.tsx?$/.test(file) || /\.test\.tsx?$|(^|\/)testing[^/]*$/.test(file)) continue
    for (const [, target] of readFileSync(join(root, file), 'utf8').matchAll(importOf)) {
      const other = relative(root, join(root, dirname(file), target)).split(sep)[0]
      if (other === folder || targets.includes(other)) continue
      console.error(
        `${file} imports ${target}: ${folder}/ may import only ${targets.join(', ') || 'nothing else'}`,
      )
      crossings++
    }
  }
if (crossings) process.exit(1)
