/** What a host's load operation returns. */
export interface FileLoadResult {
  /** The text, or the URL of the bytes or a buffer. */
  content: string | ArrayBuffer
  contentType: 'text' | 'binary'
  /** Milliseconds since the epoch. */
  lastModified?: number
  /** Set when the file could not be read. The content is empty then. */
  failure?: 'missing' | 'unreadable'
}

const extensionsByRenderer = {
  markdown: ['md'],
  code_text: ['txt', 'json', 'html', 'py', 'js', 'ts', 'tsx', 'yaml', 'ini', 'xml', 'log', 'toml', 'sh'],
  csv_sheet: ['csv', 'xlsx', 'xls'],
  pdf_viewer: ['pdf'],
  docx_viewer: ['docx'],
  image_viewer: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'bmp'],
  fallback_binary: [] as string[],
}

export type RendererType = keyof typeof extensionsByRenderer

export const ARCHIVE_EXTENSIONS = ['zip', 'rar', 'tar', 'gz', '7z']

/** The file type is an extension in lower case. */
export const getRendererType = (fileType: string) =>
  (Object.keys(extensionsByRenderer) as RendererType[]).find(renderer =>
    extensionsByRenderer[renderer].includes(fileType),
  ) ?? 'fallback_binary'

export const isEditableType = (fileType: string) =>
  ['markdown', 'code_text'].includes(getRendererType(fileType))

/** Chooses the view by the file's type and by the form in which its content arrived. */
export function chooseView(fileType: string, { content, contentType }: FileLoadResult): RendererType {
  const renderer = getRendererType(fileType)
  if (contentType === 'text' && typeof content === 'string')
    return renderer === 'markdown' || renderer === 'csv_sheet' ? renderer : 'code_text'
  if (typeof content !== 'string') return renderer === 'docx_viewer' ? renderer : 'fallback_binary'
  const hasView = ['image_viewer', 'pdf_viewer', 'docx_viewer'].includes(renderer)
  return hasView && content.startsWith('blob:') ? renderer : 'fallback_binary'
}

export const fileNameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1)
