// The files that the editors and the PDF renderer fetch while they run. They are copied beside the pages.
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { cp, readFile, rename, rm } from 'node:fs/promises'
import { extname, join, sep } from 'node:path'
import { build } from 'vite'
import { root } from './page-scripts.mjs'

const packages = join(root, 'node_modules')

/** The package ships its worker ready-built, under a name that ends in a hash. */
function findCodeWorker() {
  const folder = 'monaco-editor/min/vs/assets'
  return join(
    folder,
    readdirSync(join(packages, folder)).find(file => file.startsWith('editor.worker-')),
  )
}

const codeEditorEntry = join(root, 'ui/viewers/code/monaco-bundle.ts')

/** The name changes with the editor's version and with the parts that we take from it. */
function codeEditorFolder() {
  const hash = createHash('sha256')
  for (const file of [codeEditorEntry, join(packages, 'monaco-editor/package.json')])
    hash.update(readFileSync(file))
  return `.cache/code-editor-${hash.digest('hex').slice(0, 12)}`
}

/** Bundling the code editor takes as long as all pages together, so it is done once and kept. */
async function buildCodeEditor() {
  const folder = join(packages, codeEditorFolder())
  if (existsSync(folder)) return
  const outDir = `${folder}-${process.pid}`
  await build({
    configFile: false,
    logLevel: 'error',
    root,
    base: './',
    build: {
      outDir,
      target: 'chrome120',
      cssCodeSplit: false,
      modulePreload: false,
      rollupOptions: {
        input: codeEditorEntry,
        preserveEntrySignatures: 'strict',
        output: { entryFileNames: 'editor.js', assetFileNames: 'editor[extname]' },
      },
    },
  })
  // Renaming fails when another build has finished first.
  await rename(outDir, folder).catch(() => rm(outDir, { recursive: true }))
}

/** Each entry is a path beside the pages and the file or folder of a package that it comes from. */
const listAssets = () =>
  [
    ['code', codeEditorFolder()],
    ['code-worker.js', findCodeWorker()],
    ['pdf/worker.js', 'pdfjs-dist/build/pdf.worker.min.mjs'],
    ['pdf/cmaps', 'pdfjs-dist/cmaps'],
    ['pdf/fonts', 'pdfjs-dist/standard_fonts'],
    ['pdf/decoders/openjpeg_nowasm_fallback.js', 'pdfjs-dist/wasm/openjpeg_nowasm_fallback.js'],
  ].map(([path, source]) => ({ path: `/editors/${path}`, source: join(packages, source) }))

function findAsset(urlPath) {
  const asset = listAssets().find(({ path }) => `${urlPath}/`.startsWith(`${path}/`))
  const file = asset && join(asset.source, urlPath.slice(asset.path.length))
  return file?.startsWith(packages + sep) && existsSync(file) ? file : undefined
}

const mediaTypes = { '.js': 'text/javascript; charset=utf-8', '.css': 'text/css' }

/** A Vite plugin that leaves out the formats in which no browser of ours needs the fonts for formulas. */
export const formulaFonts = () => ({
  name: 'formula-fonts',
  enforce: 'pre',
  transform: {
    filter: { id: /katex.*\.css$/ },
    handler: code => ({ code: code.replace(/,\s*url\([^)]*\.(woff|ttf)\) format\("\w+"\)/g, ''), map: null }),
  },
})

/** A Vite plugin that copies the assets in a build and serves them from their packages during development. */
export const editorAssets = () => ({
  name: 'editor-assets',
  async writeBundle({ dir }) {
    await buildCodeEditor()
    await Promise.all(
      listAssets().map(({ path, source }) => cp(source, join(dir, path), { recursive: true })),
    )
  },
  async configureServer(server) {
    await buildCodeEditor()
    server.middlewares.use((request, response, next) => {
      const [path] = request.url.split('?')
      const file = path.startsWith('/editors/') && findAsset(path)
      if (!file) return next()
      response.setHeader('Content-Type', mediaTypes[extname(path)] ?? 'application/octet-stream')
      readFile(file).then(body => response.end(body), next)
    })
  },
})
