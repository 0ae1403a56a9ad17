import { useQuery } from '@tanstack/react-query'
import { type ComponentType, memo } from 'react'
import { Waiting } from '../kit/placeholders'
import { chooseView, type FileLoadResult, type RendererType } from './file-types'
import { useScrollTarget } from './selection/use-scroll-target'
import { ViewFailure } from './view-failure'
import type { CodeViewProps, MarkdownViewProps } from './view-props'

/** Everything that any view takes. Each view declares only what it uses. */
interface ViewProps extends MarkdownViewProps, CodeViewProps {
  /** The content of a picture or a PDF. */
  url: string
  /** The content of a DOCX file. */
  source: string | ArrayBuffer
  fileName: string
}

const views: Record<RendererType, () => Promise<ComponentType<ViewProps>>> = {
  markdown: async () => (await import('./markdown/markdown-renderer')).MarkdownRenderer,
  code_text: async () => (await import('./code/code-text-renderer')).CodeTextRenderer,
  csv_sheet: async () => (await import('./csv-sheet-renderer')).CsvSheetRenderer,
  pdf_viewer: async () => (await import('./pdf-viewer-renderer')).PdfViewerRenderer,
  docx_viewer: async () => (await import('./docx-viewer-renderer')).DocxViewerRenderer,
  image_viewer: async () => (await import('./image-viewer-renderer')).ImageViewerRenderer,
  fallback_binary: async () => (await import('./fallback-binary-renderer')).FallbackBinaryRenderer,
}

/** Shows a loaded file in the view that fits it. The view's code is fetched when a file first needs it. */
export const FileView = memo(function FileView({
  file,
  ...props
}: Omit<ViewProps, 'content' | 'url' | 'source'> & { file: FileLoadResult }) {
  const renderer = chooseView(props.fileType, file)
  // A query instead of `lazy`, because React keeps a Suspense fallback on screen for 300 ms.
  const view = useQuery({
    queryKey: ['file-view', renderer],
    queryFn: views[renderer],
    staleTime: Infinity,
    gcTime: Infinity,
  })
  // A view without lines drops a link's line target, which would otherwise mark the next document.
  useScrollTarget(renderer !== 'markdown' && renderer !== 'code_text', () => () => {})
  if (view.isError) return <ViewFailure title="编辑器加载失败" onRetry={view.refetch} />
  if (!view.data) return <Waiting text="正在加载编辑器..." />
  const text = typeof file.content === 'string' ? file.content : ''
  return <view.data {...props} content={text} url={text} source={file.content} />
})
