import { renderAsync } from 'docx-preview'
import { memo, useEffect, useRef, useState } from 'react'
import { errorMessage } from '../../common/error-message'
import { Waiting } from '../kit/placeholders'
import { useElementSize } from '../kit/use-element-size'
import { tracker } from '../usage/tracker'
import pageStyles from './docx-pages.css?inline'
import { ViewFailure } from './view-failure'

type Source = string | ArrayBuffer

/** Word writes bullets as private characters of symbol fonts, which only Windows has. */
const BULLETS: Record<string, string> = {
  '\uf0a7': '▪',
  '\uf06e': '■',
  '\uf075': '◆',
  '\uf0d8': '➢',
  '\uf0fc': '✓',
}

/** Renders into a detached element, so that an outdated render cannot disturb a newer one. */
async function renderPages(source: Source) {
  const pages = document.createElement('div')
  await renderAsync(
    typeof source === 'string' ? await (await fetch(source)).blob() : source,
    pages,
    undefined,
    {
      className: 'docx-viewer',
      ignoreFonts: true,
      ignoreLastRenderedPageBreak: true,
      useBase64URL: true,
      // HTML parts of a file would run in a frame that can reach the bridge.
      renderAltChunks: false,
    },
  )
  for (const link of pages.querySelectorAll('a[href]')) {
    if (/^https?:/i.test(link.getAttribute('href')!)) link.setAttribute('target', '_blank')
    else link.removeAttribute('href')
  }
  for (const style of pages.querySelectorAll('style'))
    style.textContent = style.textContent.replace(/[\uf000-\uf0ff]/g, sign => BULLETS[sign] ?? '•')
  pages.append(Object.assign(document.createElement('style'), { textContent: pageStyles }))
  return pages
}

/** Shows a Word document as pages, scaled down to the width of the pane. */
export const DocxViewerRenderer = memo(function DocxViewerRenderer({
  source,
  brandId,
}: {
  source: Source
  brandId?: string
}) {
  const host = useRef<HTMLDivElement>(null)
  const [sizeRef, { width }] = useElementSize()
  const [outcome, setOutcome] = useState<{ source: Source; pageWidth?: number; hasFailed?: boolean }>()

  useEffect(() => {
    let isCurrent = true
    renderPages(source).then(
      pages => {
        if (!isCurrent) return
        // The shadow root keeps the document's styles and the application's styles apart.
        const root = host.current!.shadowRoot ?? host.current!.attachShadow({ mode: 'open' })
        root.replaceChildren(pages)
        setOutcome({
          source,
          pageWidth: pages.querySelector<HTMLElement>('.docx-viewer-wrapper')?.offsetWidth,
        })
        tracker.track('editor_docx_load_result', { brand_id: brandId, status: 'success' })
      },
      error => {
        if (!isCurrent) return
        console.error('Failed to render DOCX:', error)
        setOutcome({ source, hasFailed: true })
        tracker.track('editor_docx_load_result', {
          brand_id: brandId,
          status: 'failure',
          error_message: errorMessage(error),
        })
      },
    )
    return () => {
      isCurrent = false
    }
  }, [source, brandId])

  const zoom = outcome?.pageWidth && width ? Math.min(1, width / outcome.pageWidth) : 1
  return (
    <>
      <div
        ref={sizeRef}
        className="size-full overflow-x-hidden overflow-y-scroll bg-ground p-4 contain-paint"
      >
        <div ref={host} data-select-all style={{ zoom }} />
      </div>
      {outcome?.source !== source ? (
        <Waiting text="正在渲染文档..." className="absolute inset-0 bg-ground" />
      ) : (
        outcome.hasFailed && <ViewFailure title="文档渲染失败" hint="文件可能已损坏或加密，请用 Word 检查" />
      )}
    </>
  )
})
