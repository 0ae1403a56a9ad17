import { gzipSync } from 'node:zlib'
import type { Rollup } from 'vite'
import { buildPage } from '../e2e/support/build-page'
import { uiConfig } from '../scripts/build.mjs'
import { report } from './support/report'

const HEAVY = /monaco|codemirror|tiptap|prosemirror|milkdown|lexical|insights\/charts|pdfjs|react-pdf/

const entry = 'bare-react'
const bareReact = {
  name: entry,
  resolveId: (id: string) => (id === entry ? id : undefined),
  load: (id: string) =>
    id === entry
      ? `import { createRoot } from 'react-dom/client'; createRoot(document.body).render('')`
      : null,
}

/** Measures the script that the window must load before it can show anything. */
export default async function firstScript() {
  const page = await buildPage()
  const bare = await buildPage({
    ...uiConfig,
    plugins: [bareReact],
    build: { ...uiConfig.build, rollupOptions: { input: entry } },
  })
  report('first script of the window', sizeOfFirst(page))
  const heavy = firstChunks(page).flatMap(chunk => chunk.moduleIds.flatMap(id => id.match(HEAVY)?.[0] ?? []))
  report('editors, charts and PDF in it', [...new Set(heavy)].join(', ') || 'none')
  report('React alone', sizeOfFirst(bare))
}

type Output = (Rollup.OutputChunk | Rollup.OutputAsset)[]

function firstChunks(output: Output) {
  const chunks = output.filter(file => file.type === 'chunk')
  const withImports = (name: string): string[] => [
    name,
    ...chunks.find(({ fileName }) => fileName === name)!.imports.flatMap(withImports),
  ]
  const first = new Set(withImports(chunks.find(({ name }) => name === 'start' || name === entry)!.fileName))
  return chunks.filter(({ fileName }) => first.has(fileName))
}

function sizeOfFirst(output: Output) {
  const code = firstChunks(output)
    .map(({ code }) => code)
    .join('')
  return `${(code.length / 1000).toFixed(0)} kB, zipped ${(gzipSync(code).length / 1000).toFixed(0)} kB`
}
