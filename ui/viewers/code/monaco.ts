import { editorAssetUrl } from '../asset-url'
import type * as Monaco from './monaco-bundle'

const styles = Object.assign(document.createElement('link'), {
  rel: 'stylesheet',
  href: editorAssetUrl('code/editor.css'),
})
const stylesLoaded = new Promise(resolve => {
  styles.onload = styles.onerror = resolve
  document.head.append(styles)
})
export const monaco: typeof Monaco = await import(/* @vite-ignore */ editorAssetUrl('code/editor.js'))
await stylesLoaded

self.MonacoEnvironment = { getWorker: () => new Worker(editorAssetUrl('code-worker.js')) }

// The package's JSON support would bring a language server and every feature of the editor along.
monaco.languages.register({ id: 'json' })
monaco.languages.setMonarchTokensProvider('json', {
  tokenizer: {
    root: [
      [/"(?:[^"\\]|\\.)*"(?=\s*:)/, 'string.key'],
      [/"(?:[^"\\]|\\.)*"/, 'string.value'],
      [/-?\d[\d.eE+-]*/, 'number'],
      [/true|false|null/, 'keyword'],
    ],
  },
})

const TRANSPARENT = '#00000000'
const colors = {
  'editor.background': TRANSPARENT,
  'editorGutter.background': TRANSPARENT,
  focusBorder: TRANSPARENT,
}
monaco.editor.defineTheme('light', { base: 'vs', inherit: true, rules: [], colors })
monaco.editor.defineTheme('dark', { base: 'vs-dark', inherit: true, rules: [], colors })

const extensionsByLanguage = {
  javascript: ['js', 'jsx'],
  typescript: ['ts', 'tsx'],
  python: ['py'],
  json: ['json'],
  html: ['html'],
  css: ['css'],
  markdown: ['md'],
  shell: ['sh'],
  yaml: ['yaml', 'yml'],
  xml: ['xml'],
  sql: ['sql'],
  java: ['java', 'php'],
  c: ['c'],
  cpp: ['cpp', 'cs'],
  go: ['go'],
  rust: ['rs', 'rb'],
}

export const languageOf = (fileType: string) =>
  Object.entries(extensionsByLanguage).find(([, extensions]) => extensions.includes(fileType))?.[0] ??
  'plaintext'

export const editorOptions: Monaco.editor.IStandaloneEditorConstructionOptions = {
  automaticLayout: true,
  minimap: { enabled: false },
  lineNumbersMinChars: 3,
  wordWrap: 'on',
  scrollBeyondLastLine: false,
  smoothScrolling: true,
  cursorBlinking: 'smooth',
  cursorSmoothCaretAnimation: 'on',
  fontSize: 13,
  fontFamily: 'ui-monospace, SFMono-Regular, Menlo, Consolas, "Liberation Mono", monospace',
  padding: { top: 12, bottom: 12 },
  scrollbar: { verticalScrollbarSize: 8, horizontalScrollbarSize: 8, useShadows: false },
  renderLineHighlight: 'none',
  hideCursorInOverviewRuler: true,
  overviewRulerBorder: false,
  // The window lets Ctrl+A through to text fields only.
  editContext: false,
}
