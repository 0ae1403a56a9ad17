import { ChevronLeft, ChevronRight } from 'lucide-react'
import { memo, useRef, useState } from 'react'
import { Document, Page, pdfjs } from 'react-pdf'
import 'react-pdf/dist/Page/AnnotationLayer.css'
import 'react-pdf/dist/Page/TextLayer.css'
import { IconButton } from '../kit/icon-button'
import { Waiting } from '../kit/placeholders'
import { useElementSize } from '../kit/use-element-size'
import { text } from '../texts'
import { tracker } from '../usage/tracker'
import { editorAssetUrl } from './asset-url'
import { PdfErrorBoundary } from './pdf-error-boundary'
import { ViewFailure } from './view-failure'

const t = text('common')

pdfjs.GlobalWorkerOptions.workerSrc = editorAssetUrl('pdf/worker.js')

const PDF_OPTIONS = {
  cMapUrl: editorAssetUrl('pdf/cmaps/'),
  cMapPacked: true,
  standardFontDataUrl: editorAssetUrl('pdf/fonts/'),
  // The content policy refuses `eval` and WebAssembly. This folder holds the plain JPEG 2000 decoder for scans.
  wasmUrl: editorAssetUrl('pdf/decoders/'),
  useWasm: false,
  isEvalSupported: false,
}

const MAX_PAGE_WIDTH = 800
const PAGES_BETWEEN_EVENTS = 3

interface PdfProps {
  url: string
  brandId?: string
}

/** Shows a PDF one page at a time. */
export const PdfViewerRenderer = memo(function PdfViewerRenderer({
  revision,
  url,
  brandId,
}: PdfProps & { revision: number }) {
  return (
    <PdfErrorBoundary key={revision}>
      <PdfPages url={url} brandId={brandId} />
    </PdfErrorBoundary>
  )
})

function PdfPages({ url, brandId }: PdfProps) {
  const [sizeRef, { width }] = useElementSize()
  const [numPages, setNumPages] = useState(0)
  const [currentPage, setCurrentPage] = useState(1)
  const [hasFailed, setHasFailed] = useState(false)
  const reportedPage = useRef(1)

  function handleLoad(pdf: { numPages: number }) {
    setNumPages(pdf.numPages)
    tracker.track('editor_pdf_load_result', {
      brand_id: brandId,
      status: 'success',
      total_pages: pdf.numPages,
    })
  }

  function handleFailure(error: Error) {
    setHasFailed(true)
    tracker.track('editor_pdf_load_result', {
      brand_id: brandId,
      status: 'failure',
      error_message: error.message || 'Failed to load PDF',
    })
  }

  function goTo(page: number) {
    setCurrentPage(page)
    const isAtEnd = page === 1 || page === numPages
    if (!isAtEnd && Math.abs(page - reportedPage.current) < PAGES_BETWEEN_EVENTS) return
    reportedPage.current = page
    tracker.track('editor_pdf_page_change', {
      brand_id: brandId,
      current_page: page,
      total_pages: numPages,
      direction: page < currentPage ? 'prev' : 'next',
    })
  }

  if (hasFailed) return <ViewFailure title="PDF 加载失败" hint={t('editor.pdfLoadFailed')} />
  return (
    <div className="flex size-full flex-col">
      <div ref={sizeRef} data-select-all className="min-h-0 flex-1 overflow-y-scroll bg-ground p-4">
        <Document
          file={url}
          options={PDF_OPTIONS}
          loading={null}
          error={null}
          className="mx-auto w-fit"
          onLoadSuccess={handleLoad}
          onLoadError={handleFailure}
          onPassword={() => handleFailure(new Error('The PDF needs a password'))}
          onItemClick={({ pageNumber }) => goTo(pageNumber)}
        >
          {width > 0 && (
            <Page
              key={currentPage}
              pageNumber={currentPage}
              width={Math.min(MAX_PAGE_WIDTH, width)}
              loading={null}
              error={<ViewFailure title="PDF 渲染失败" hint="未知的渲染错误" />}
              className="shadow-menu"
            />
          )}
        </Document>
      </div>
      {!numPages && <Waiting text="正在加载 PDF..." className="absolute inset-0" />}
      {numPages > 1 && (
        <nav className="relative flex h-10 shrink-0 items-center justify-center gap-3 border-t border-border bg-card text-body-sm">
          <IconButton label="上一页" disabled={currentPage === 1} onClick={() => goTo(currentPage - 1)}>
            <ChevronLeft />
          </IconButton>
          {`${currentPage} / ${numPages}`}
          <IconButton
            label="下一页"
            disabled={currentPage === numPages}
            onClick={() => goTo(currentPage + 1)}
          >
            <ChevronRight />
          </IconButton>
        </nav>
      )}
    </div>
  )
}
