import type { FileFilter } from '../types'
import type { OwnPage } from './page'

export type ChooseFiles = (options: { many: boolean; filters: FileFilter[] }) => Promise<string[]>

const extensionsByType: Record<string, string[]> = {
  'image/png': ['png'],
  'image/jpeg': ['jpg', 'jpeg'],
  'image/gif': ['gif'],
  'image/webp': ['webp'],
  'image/svg+xml': ['svg'],
  'image/bmp': ['bmp'],
}

/** Fills the page's file inputs with what `chooseFiles` returns. Otherwise they would open the engine's own dialog. */
export async function answerFileInputs({ session }: OwnPage, chooseFiles: ChooseFiles) {
  async function answer(backendNodeId: number, many: boolean) {
    const { node } = await session.send('DOM.describeNode', { backendNodeId })
    const accept = node.attributes?.find((_, index, all) => all[index - 1] === 'accept') ?? ''
    const files = await chooseFiles({ many, filters: pictureFilters(accept) })
    if (files.length) await session.send('DOM.setFileInputFiles', { files, backendNodeId })
  }
  session.on('Page.fileChooserOpened', ({ backendNodeId, mode }) => {
    if (backendNodeId) answer(backendNodeId, mode === 'selectMultiple').catch(() => {})
  })
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
}

/** Runs `work`, in which a file input opens the engine's dialog. */
export async function withEngineFileDialog<T>({ session }: OwnPage, work: () => Promise<T>): Promise<T> {
  await session.send('Page.setInterceptFileChooserDialog', { enabled: false })
  try {
    return await work()
  } finally {
    session.post('Page.setInterceptFileChooserDialog', { enabled: true })
  }
}

/** Returns no filter if the input takes anything but pictures. */
function pictureFilters(accept: string): FileFilter[] {
  const types = accept === 'image/*' ? Object.keys(extensionsByType) : accept.split(',')
  const extensions = types.flatMap(type => extensionsByType[type] ?? '*')
  return extensions.includes('*') ? [] : [{ name: '图片', extensions }]
}
