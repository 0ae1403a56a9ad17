// Builds the application: the window's pages go to `dist/`, the Node processes and their data files to `out/`.
import { cp, readdir, rm } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import tailwind from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { build } from 'vite'
import { editorAssets, formulaFonts } from './editor-assets.mjs'
import { callableScript, pageScripts, root } from './page-scripts.mjs'

/** Native modules cannot be bundled. They stay in node_modules and are copied into a release. */
export const nativeModules = ['better-sqlite3']

const diagnosticSwitch = 'process.env.ENABLE_Q_SEARCH_DIAGNOSTIC_LOG'

const skills = join(root, 'main/skills')

const quiet = { configFile: false, logLevel: 'warn' }

/** The JavaScript engine keeps the program text in memory, with two bytes for each character unless all are ASCII. */
const compactText = { charset: 'ascii', comments: { jsdoc: false } }

/** Returns the module and all that it imports, except what it loads later. */
function withImports(entry, modules) {
  const found = new Set([entry])
  for (const id of found)
    for (const imported of modules.getModuleInfo(id)?.importedIds ?? []) found.add(imported)
  return found
}

/** Nearly every start leads to this page, whose code comes in many shared pieces. */
const workspace = join(root, 'ui/workspace/brand-workspace.tsx')
let workspaceModules
function nameOfWorkspaceFile(id, modules) {
  workspaceModules ??= withImports(workspace, modules)
  if (!workspaceModules.has(id)) return null
  return editorPackages.test(id) ? 'editor' : 'workspace'
}

const editorPackages = /node_modules\/(@tiptap\/(core|pm)|prosemirror-|orderedmap|rope-sequence|w3c-keyname)/

/**
 * Each file of the page costs a round trip to the main process, so the many small ones are merged. A few large ones
 * remain, because the engine compiles several files at once.
 */
const pageFiles = [
  { name: 'react', test: /node_modules\/(react|react-dom|scheduler)\//, priority: 3 },
  { name: 'packages', tags: ['$initial'], test: /node_modules/, priority: 2 },
  { name: 'start', tags: ['$initial'], priority: 2 },
  { name: nameOfWorkspaceFile, debugName: 'workspace', priority: 1 },
  { name: 'icons', test: /lucide-react/ },
]

/**
 * Makes the engine compile all functions of a file on its own thread, right when it has loaded. Nearly all of React is
 * used at the start. For the other files, this would take longer than it saves.
 */
const compileAtOnce = ({ name }) => (name === 'react' ? '//# allFunctionsCalledOnLoad' : '')

/** Without this, these files would be requested only when the first script runs. The last one imports the others. */
const preloadedFiles = ['editor', 'workspace', 'brand-workspace']
const preloadWorkspace = {
  name: 'preload-workspace',
  transformIndexHtml: {
    order: 'post',
    handler: (_, { bundle = {} }) =>
      Object.values(bundle)
        .filter(({ name }) => preloadedFiles.includes(name))
        .map(({ fileName }) => ({
          tag: 'link',
          attrs: { rel: 'modulepreload', crossorigin: true, href: `./${fileName}` },
          injectTo: 'head',
        })),
  },
}

export const uiConfig = {
  ...quiet,
  root: join(root, 'ui'),
  base: './',
  plugins: [react(), tailwind(), formulaFonts(), editorAssets(), preloadWorkspace],
  build: {
    outDir: join(root, 'dist'),
    emptyOutDir: true,
    target: 'chrome120',
    chunkSizeWarningLimit: 4000,
    // The content policy refuses fonts that are part of a style sheet.
    assetsInlineLimit: file => (file.endsWith('.woff2') ? false : undefined),
    rollupOptions: {
      output: { ...compactText, postBanner: compileAtOnce, codeSplitting: { groups: pageFiles } },
    },
  },
}

/** The PDF library loads a native canvas package in order to draw. We only read text, so empty classes do. */
const pdfWithoutCanvas = {
  name: 'pdf-without-canvas',
  transform: {
    filter: { id: /pdfjs-dist.legacy.build.pdf\.mjs$/ },
    handler: code => ({
      code: code.replaceAll(
        'require("@napi-rs/canvas")',
        '{ DOMMatrix: class { scaleSelf() { return this } translateSelf() { return this } }, ImageData: class {}, Path2D: class {} }',
      ),
      map: null,
    }),
  },
}

/** The DOCX converter tries several ways to import a package, of which only one can exist. */
function skipKnownWarning(warning, warn) {
  if (warning.code !== 'IMPORT_IS_UNDEFINED' || !warning.message.includes('html-to-docx')) warn(warning)
}

/** Returns the build configuration of one Node process, with everything bundled except the native modules. */
export const nodeProcess = (entry, outDir, file) => ({
  ...quiet,
  root,
  plugins: [pageScripts(), pdfWithoutCanvas],
  build: {
    ssr: join(root, entry),
    outDir: resolve(root, outDir),
    emptyOutDir: false,
    target: 'node24',
    minify: false,
    sourcemap: true,
    rollupOptions: {
      onwarn: skipKnownWarning,
      output: { ...compactText, entryFileNames: file, chunkFileNames: 'chunks/[name]-[hash].js' },
    },
  },
  ssr: { noExternal: true, external: nativeModules },
  // Fixed at build time, so that the diagnostic log cannot be switched on in a release.
  define: { [diagnosticSwitch]: JSON.stringify(process.env.ENABLE_Q_SEARCH_DIAGNOSTIC_LOG ?? '') },
})

/** Returns the build configuration of a self-contained script that runs in a page's global scope. */
const pageScript = (entry, outDir, file, name) => ({
  ...quiet,
  root,
  build: {
    outDir: join(root, outDir),
    emptyOutDir: false,
    target: 'chrome120',
    minify: false,
    lib: { entry: join(root, entry), formats: ['iife'], name, fileName: () => file },
  },
})

/** The Node processes: source file, output folder and output file. */
const processes = [
  ['main/start.ts', 'out/main', 'start.js'],
  ['service/start.ts', 'out/service', 'start.js'],
  ['worker/start.ts', 'out/worker', 'start.js'],
  ['publish-server/start.ts', 'out/publish-server', 'velmora-entry.js'],
]

/** Every `*-thread.ts` below `main/` is the entry of a worker thread and is built next to the main script. */
async function findThreads() {
  const files = await readdir(join(root, 'main'), { recursive: true })
  return files
    .filter(file => file.endsWith('-thread.ts'))
    .map(file => [join('main', file), 'out/main', `${basename(file, '.ts')}.js`])
}

export async function buildProcesses() {
  await rm(join(root, 'out'), { recursive: true, force: true })
  const visitedPageScripts = (await readdir(join(root, 'main/browser-scripts'))).filter(
    name => name.endsWith('.ts') && !name.endsWith('.test.ts') && !name.startsWith('_'),
  )
  await Promise.all([
    ...[...processes, ...(await findThreads())].map(entry => build(nodeProcess(...entry))),
    build(pageScript('bridge/index.ts', 'out/main', 'bridge.js', 'velmoraBridge')),
    ...visitedPageScripts.map(name =>
      build({
        ...pageScript(
          `main/browser-scripts/${name}`,
          'out/main/browser-scripts',
          name.replace(/\.ts$/, '.js'),
          'script',
        ),
        plugins: [callableScript()],
      }),
    ),
    // The runtime expects the desktop icon next to the main script.
    cp(join(root, 'common/logo.svg'), join(root, 'out/main/icon.svg')),
    cp(join(root, 'node_modules/pdfjs-dist/cmaps'), join(root, 'out/main/cmaps'), { recursive: true }),
    cp(join(root, 'main/db/migrations'), join(root, 'out/main/db/migrations'), { recursive: true }),
    // The worker looks for the skill files beside its script.
    cp(skills, join(root, 'out/worker/skills'), { recursive: true }),
  ])
}

export const buildPages = () => build(uiConfig)

if (process.argv[1] === import.meta.filename) await Promise.all([buildProcesses(), buildPages()])
