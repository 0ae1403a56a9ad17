// Lets a Node process import a script for pages as text: `import text from './element.ts?page-script'`
// gives the bundled module as one statement that runs in a page's global scope.
import { dirname, resolve } from 'node:path'
import { build } from 'vite'

export const root = dirname(import.meta.dirname)
const suffix = '?page-script'

export function pageScripts() {
  return {
    name: 'page-scripts',
    enforce: 'pre',
    resolveId(source, importer) {
      if (source.endsWith(suffix) && importer)
        return resolve(dirname(importer), source.slice(0, -suffix.length)) + suffix
    },
    async load(id) {
      if (!id.endsWith(suffix)) return
      const entry = id.slice(0, -suffix.length)
      this.addWatchFile?.(entry)
      const [{ output }] = await build({
        configFile: false,
        logLevel: 'warn',
        root,
        build: {
          write: false,
          target: 'chrome120',
          minify: false,
          lib: { entry, formats: ['iife'], name: 'pageScript', fileName: () => 'script.js' },
        },
      })
      return `export default ${JSON.stringify(output[0].code)}`
    },
  }
}

/**
 * Turns a script for visited pages into one function expression that calls the module's default export. A module
 * without exports is left as it is.
 */
export const callableScript = () => ({
  name: 'callable-script',
  generateBundle(_, files) {
    for (const script of Object.values(files))
      if (script.exports?.length) script.code = `(__args => {\n${script.code}return script(__args)\n})\n`
  },
})
