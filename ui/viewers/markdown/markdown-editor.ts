import Vditor from 'vditor'
import { guardBold, guardBoldInHtml, removeBoldGuards } from '../../../common/chinese-bold'
import { editorAssetUrl } from '../asset-url'
import { bypassPictures, keepLonePictures } from './embedded-pictures'
import { keepLineBreaks, showLastLineBreak } from './line-breaks'
import { MarkdownSource } from './markdown-source'
import { preparePastedHtml } from './pasted-html'
import { shrinkPastedPictures } from './pasted-pictures'
import { clearBeforeReplacement } from './replace-all'
import { parseSafely } from './sanitize'
import { getSelectionLineRangeFromEditor } from './selection-lines'
import { toolbarItems } from './toolbar'
import { prepareSelection } from './toolbar-selection'

/** The editor's declarations lack these methods of its converter. */
type Lute = Vditor['vditor']['lute'] &
  Record<'SetLinkRef' | 'SetGFMStrikethrough1' | 'SetEmoji', (isEnabled: boolean) => void>

const assets = editorAssetUrl('markdown')

/** The editor skips a script whose id is in the page. It would not report a failure to load one. */
async function loadScript(id: string, path: string) {
  if (document.getElementById(id)) return
  const script = Object.assign(document.createElement('script'), { src: `${assets}/dist/js/${path}` })
  await new Promise((resolve, reject) => {
    script.onload = resolve
    script.onerror = () => reject(new Error(`Could not load ${path}`))
    document.head.append(script)
  })
  script.id = id
}

let scripts: Promise<unknown> | undefined

function loadScripts() {
  scripts ??= Promise.all([
    loadScript('vditorLuteScript', 'lute/lute.min.js'),
    loadScript('markdown-editor-texts', 'i18n/zh_CN.js'),
    loadScript('markdown-editor-icons', 'icons/ant.js'),
  ]).catch(error => {
    scripts = undefined
    throw error
  })
  return scripts
}

/** In a longer text, only the blocks in view are laid out. */
const LONG_TEXT_LENGTH = 50_000

/** The conversions whose result the editor puts into the page, each with the preparation of its input. */
const HTML_PRODUCERS = [
  ['Md2VditorDOM', guardBold],
  ['SpinVditorDOM', guardBoldInHtml],
  ['HTML2VditorDOM', (html: string) => guardBoldInHtml(preparePastedHtml(html))],
] as const

/** Links open in the system browser. Only web addresses are opened. */
function openLink(link: Element) {
  const href = link.getAttribute('href') ?? ''
  if (/^https?:/i.test(href) && getSelection()?.isCollapsed)
    window.open(href, '_blank', 'noopener,noreferrer')
}

export type MarkdownEditor = Awaited<ReturnType<typeof createMarkdownEditor>>

/** Creates an empty WYSIWYG editor in a detached element. */
export async function createMarkdownEditor({
  readOnly,
  placeholder,
  onChange,
}: {
  readOnly: boolean
  placeholder: string
  onChange(text: string): void
}) {
  await loadScripts()
  const element = document.createElement('div')
  const vditor = await new Promise<Vditor>(resolve => {
    const created: Vditor = new Vditor(element, {
      cdn: assets,
      i18n: window.VditorI18n,
      // Its way of loading icons needs an inline script.
      icon: '' as never,
      mode: 'wysiwyg',
      height: '100%',
      cache: { enable: false },
      toolbar: readOnly ? [] : toolbarItems,
      placeholder: readOnly ? '' : placeholder,
      hint: { emoji: {} },
      link: { click: openLink },
      image: { isPreview: false },
      preview: {
        theme: { current: '' },
        math: { engine: 'KaTeX' },
        markdown: { sanitize: true, callout: false },
      },
      customWysiwygToolbar() {},
      after: () => resolve(created),
    })
  })
  const lute = vditor.vditor.lute as Lute
  const surface = vditor.vditor.wysiwyg!.element
  if (readOnly) vditor.disabled()
  shrinkPastedPictures(surface)
  if (!readOnly) clearBeforeReplacement(surface)
  // The listener runs before those of the buttons.
  const { element: toolbar } = vditor.vditor.toolbar!
  toolbar!.addEventListener(
    'click',
    event => prepareSelection(event, surface, vditor.vditor.wysiwyg!.range),
    true,
  )
  // Definitions of links and footnotes stay plain text. The editor would drop their titles, and move them to
  // another place at every key press.
  lute.SetLinkRef(false)
  lute.SetFootnotes(false)
  // Ranges such as "3~5天或7~9天" and ratios such as "1:100:1" are not markup.
  lute.SetGFMStrikethrough1(false)
  lute.SetEmoji(false)

  // The editor's own input callback comes 800 ms late, so the last keys before leaving would be lost.
  let reported = ''
  let isComposing = false
  function report() {
    if (readOnly || isComposing) return
    const text = source.read()
    if (text === reported) return
    reported = text
    onChange(text)
  }
  surface.addEventListener('compositionstart', () => (isComposing = true))
  surface.addEventListener('compositionend', () => {
    isComposing = false
    report()
  })

  // In a table cell, the editor breaks the line but moves only the selection's range. The engine would then put the
  // next letter on the line before.
  surface.addEventListener('keydown', ({ key }) => {
    const selection = getSelection()!
    const { anchorNode, anchorOffset } = selection
    if (key !== 'Enter' || !['TD', 'TH'].includes(anchorNode?.nodeName ?? '')) return
    selection.removeAllRanges()
    selection.collapse(anchorNode, anchorOffset)
  })

  const { Md2VditorDOM: toHtml, VditorDOM2Md, SpinVditorDOM } = lute
  const toMarkdown = bypassPictures(keepLonePictures(html => VditorDOM2Md(keepLineBreaks(html))))
  lute.SpinVditorDOM = keepLonePictures(html => showLastLineBreak(SpinVditorDOM(keepLineBreaks(html))))
  const source = new MarkdownSource(
    surface,
    { toHtml: bypassPictures(markdown => removeBoldGuards(toHtml(guardBold(markdown)))), toMarkdown },
    report,
  )
  for (const [name, guard] of HTML_PRODUCERS) {
    const convert = lute[name]
    lute[name] = bypassPictures(text => parseSafely(removeBoldGuards(convert(guard(text)))).innerHTML)
  }
  // The outline is never shown, but the editor would convert all headings for it at every key press.
  vditor.vditor.outline.render = () => ''
  // The editor converts the whole document after every pause in typing.
  lute.VditorDOM2Md = html => (html === surface.innerHTML ? source.read() : toMarkdown(html))

  return {
    element,
    surface,
    /**
     * Replaces the document and forgets the undo history. A long text is converted in slices, between which
     * `onProgress` gets a share from 0 to 1. The caller must keep the user from editing meanwhile.
     */
    setText(markdown: string, signal: AbortSignal, onProgress: (progress: number) => void) {
      async function pause(progress: number) {
        onProgress(progress)
        await new Promise(resolve => setTimeout(resolve))
        signal.throwIfAborted()
      }
      return source.load(markdown, pause, html => {
        surface.toggleAttribute('data-long', markdown.length > LONG_TEXT_LENGTH)
        const { Md2VditorDOM } = lute
        lute.Md2VditorDOM = () => html
        try {
          vditor.setValue(markdown, true)
        } finally {
          lute.Md2VditorDOM = Md2VditorDOM
        }
        reported = source.read()
      })
    },
    setTheme: (isDark: boolean) =>
      vditor.setTheme(isDark ? 'dark' : 'classic', undefined, isDark ? 'github-dark' : 'github'),
    findBlocks: source.findBlocks.bind(source),
    getSelectionLineRange: () => getSelectionLineRangeFromEditor(surface, () => source.read()),
    destroy() {
      source.stop()
      clearTimeout(vditor.vditor.wysiwyg!.afterRenderTimeoutId)
      vditor.destroy()
      element.remove()
    },
  }
}
