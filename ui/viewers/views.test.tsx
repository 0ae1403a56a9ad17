// @vitest-environment jsdom
import { CFB } from '@e965/xlsx'
import { act, cleanup, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { Plugin } from '@tiptap/pm/state'
import { useEffect } from 'react'
import type { DocumentProps } from 'react-pdf'
import { toast } from 'sonner'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { AppError } from '../../common/app-error'
import { wordDocument } from '../../main/knowledge/import/testing-documents'
import { fakeMain } from '../testing-bridge'
import { renderScreen } from '../testing-screen'
import './markdown/testing-layout'

/** The document that the PDF library finds behind each address. */
const pdfs: Record<string, (document: DocumentProps) => void> = {
  'blob:three-pages': ({ onLoadSuccess }) => onLoadSuccess?.({ numPages: 3 } as never),
  'blob:locked': ({ onPassword }) => onPassword?.(() => {}, 1),
  'blob:damaged': ({ onLoadError }) => onLoadError?.(new Error('Invalid PDF structure')),
}
vi.mock('react-pdf', () => ({
  pdfjs: { GlobalWorkerOptions: {} },
  Document: (props: DocumentProps) => {
    useEffect(() => pdfs[String(props.file)](props))
    return null
  },
}))
vi.mock('./markdown/sections', () => ({ sections: new Plugin({}) }))

const { CsvSheetRenderer } = await import('./csv-sheet-renderer')
const { DocxViewerRenderer } = await import('./docx-viewer-renderer')
const { ImageViewerRenderer } = await import('./image-viewer-renderer')
const { LocalFileViewerModal } = await import('./local-file-viewer-modal')
const { PdfErrorBoundary } = await import('./pdf-error-boundary')
const { PdfViewerRenderer } = await import('./pdf-viewer-renderer')
const { UnifiedFileEditor } = await import('./unified-file-editor')
const { useWorkspaceStore } = await import('../workspace-store')

afterEach(cleanup)

test('a damaged document or picture says so, and the next file is shown', async () => {
  const word = renderScreen(<DocxViewerRenderer source={new ArrayBuffer(8)} />)
  expect(await screen.findByText('文档渲染失败')).toBeTruthy()
  word.rerender(<DocxViewerRenderer source={await wordFile('<p>好的</p>')} />)
  expect(word.container.textContent).toBe('正在渲染文档...')
  await waitFor(() => expect(word.container.textContent).toBe(''))

  const { rerender } = renderScreen(<ImageViewerRenderer url="blob:damaged" />)
  fireEvent.error(screen.getByRole('img'))
  screen.getByText('图片加载失败')
  rerender(<ImageViewerRenderer url="blob:sound" />)
  screen.getByRole('img')

  const Page = () => {
    throw new Error('Invalid page')
  }
  const pdf = renderScreen(
    <PdfErrorBoundary>
      <Page />
    </PdfErrorBoundary>,
  )
  expect(pdf.container.textContent).toBe('PDF 渲染失败Invalid page')
})

test('a PDF is paged from its first to its last page, and a locked one says so', () => {
  const { container, rerender } = renderScreen(<PdfViewerRenderer url="blob:three-pages" revision={0} />)
  const state = () => {
    const open = screen.getAllByRole('button').filter(button => !button.matches(':disabled'))
    return `${container.textContent} ${open.map(button => button.ariaLabel)}`
  }
  expect(state()).toBe('1 / 3 下一页')
  for (const [button, next] of [
    ['下一页', '2 / 3 上一页,下一页'],
    ['下一页', '3 / 3 上一页'],
    ['上一页', '2 / 3 上一页,下一页'],
  ]) {
    fireEvent.click(screen.getByRole('button', { name: button }))
    expect(state()).toBe(next)
  }
  for (const [revision, url] of ['blob:locked', 'blob:damaged'].entries()) {
    rerender(<PdfViewerRenderer url={url} revision={revision + 1} />)
    expect(container.textContent).toBe('PDF 加载失败PDF 文件加载失败，请检查文件是否完整')
  }
  rerender(<PdfViewerRenderer url="blob:three-pages" revision={3} />)
  expect(state()).toBe('1 / 3 下一页')
})

async function wordFile(html: string) {
  const { buffer, byteOffset, byteLength } = await wordDocument(html)
  return buffer.slice(byteOffset, byteOffset + byteLength) as ArrayBuffer
}

/** Adds a part in HTML, which Word inserts into the text. */
function addHtml(source: ArrayBuffer, html: string) {
  const archive = CFB.read(Buffer.from(source), { type: 'buffer' })
  const edit = (name: string, before: string, added: string) => {
    const part = CFB.find(archive, name)!
    part.content = Buffer.from(String(part.content).replace(before, added + before))
  }
  const type = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/aFChunk'
  edit('document.xml', '<w:p>', '<w:altChunk r:id="html"/>')
  edit('document.xml.rels', '</Relationships>', `<Relationship Id="html" Type="${type}" Target="a.html"/>`)
  CFB.utils.cfb_add(archive, '/word/a.html', Buffer.from(html))
  const { buffer } = new Uint8Array(CFB.write(archive, { type: 'buffer', fileType: 'zip' }) as Buffer)
  return buffer as ArrayBuffer
}

test('only the web links of a Word document work, and its HTML parts are left out', async () => {
  const links = '<a href="https://a.cn/x">官网</a><a href="file:///etc/passwd">文件</a>'
  const source = await wordFile(`<p>${links}<a href="javascript:alert(1)">脚本</a></p>`)
  const { container } = renderScreen(
    <DocxViewerRenderer source={addHtml(source, '<script>alert(1)</script>')} />,
  )
  const pages = () => container.querySelector('[data-select-all]')!.shadowRoot
  await waitFor(() => expect(pages()?.textContent).toContain('官网'))
  const shown = [...pages()!.querySelectorAll('a, iframe')].map(link => [
    link.textContent,
    link.getAttribute('href'),
    link.getAttribute('target'),
  ])
  expect(shown).toEqual([
    ['官网', 'https://a.cn/x', '_blank'],
    ['文件', null, null],
    ['脚本', null, null],
  ])
})

test('scrolling a table shows every row once', () => {
  const rows = Array.from({ length: 200 }, (_, row) => `${row},灯${row}`)
  renderScreen(<CsvSheetRenderer content={`编号,名称\n${rows.join('\n')}`} />)
  const table = screen.getByRole('table')
  const rowHeight = Number.parseInt(table.querySelector('tr')!.style.height, 10)
  const seen = new Set<string>()
  for (let row = 0; row <= rows.length; row += 10) {
    fireEvent.scroll(table.parentElement!, { target: { scrollTop: row * rowHeight } })
    const shown = [...table.querySelectorAll('tr[aria-rowindex]')].map(row =>
      [...row.children].map(cell => cell.textContent).join(),
    )
    expect(shown[0]).toBe('编号,名称')
    expect(new Set(shown).size).toBe(shown.length)
    for (const text of shown.slice(1)) seen.add(text)
    const height = [...table.querySelectorAll('tr')].reduce(
      (sum, row) => sum + Number.parseInt(row.style.height, 10),
      0,
    )
    expect(height).toBe(201 * rowHeight)
  }
  expect([...seen]).toEqual(rows)
})

test('a file outside the knowledge base is shown with its details', async () => {
  const files: Record<string, string> = { '100%.csv': '型号,价格\n甲,99' }
  const nameOf = (path: string) => decodeURIComponent(path.slice('/notes/'.length))
  fakeMain.handle({
    'localfiles:readText'({ path }) {
      if (!files[nameOf(path)]) throw new AppError('not_found', 'File not found')
      return files[nameOf(path)]
    },
    'localfiles:getUrl': () => 'blob:a',
    'localfiles:readInfo': ({ path }) =>
      ({ name: nameOf(path), size: 1536, mtime: new Date(2025, 2, 4, 9, 5).toISOString() }) as never,
  })
  renderScreen(<LocalFileViewerModal />)
  const open = (path: string) => act(async () => useWorkspaceStore.getState().setViewingLocalFilePath(path))
  const shown = () => expect.poll(() => screen.getByRole('dialog').textContent)
  const details = '大小: 1.5 KB修改时间: 2025/3/4 09:05:00'

  await open('/notes/100%25.csv#L2-3')
  await shown().toBe(`100%.csv/notes/100%.csv型号价格甲99${details}`)
  await open('/notes/a.zip')
  await shown().toBe(`a.zip/notes/a.zipa.zip此文件类型暂不支持直接在线预览或编辑${details}`)
  await open('/notes/b.csv')
  await shown().toBe(`b.csv/notes/b.csv无法读取此文件请检查文件是否可以访问重试${details}`)
  files['b.csv'] = '灯'
  fireEvent.click(screen.getByRole('button', { name: '重试' }))
  await shown().toBe(`b.csv/notes/b.csv灯${details}`)
  fireEvent.click(screen.getByRole('button', { name: '关闭' }))
  expect([useWorkspaceStore.getState().viewingLocalFilePath, screen.queryByRole('dialog')]).toEqual([
    null,
    null,
  ])
})

test('a document is shown with its state, saved on Ctrl+S and quoted with its lines', async () => {
  let stored = '# 题\n\n段一\n\n段二'
  const saves: unknown[] = []
  const Editor = ({ refreshes }: { refreshes: number }) => (
    <UnifiedFileEditor
      fileKey="content/a.md"
      fileType="MD"
      scene="knowledge"
      brandId="b"
      filePath="/brands/b/knowledge/content/a.md"
      title="标题"
      subtitle="副标题"
      maxLength={100}
      externalRefreshTrigger={refreshes}
      onLoad={async () => ({ content: stored, contentType: 'text' })}
      onSave={async (text, expected) => void saves.push([(stored = text), expected])}
    />
  )
  const { container, rerender, unmount } = renderScreen(<Editor refreshes={0} />)
  const shown = () => expect.poll(() => container.textContent)
  await shown().toBe('标题副标题题段一段二已保存由 AI 生成11 / 100')

  useWorkspaceStore.getState().setEditorScrollTarget('L4-5')
  const marked = () =>
    [...container.querySelectorAll('.velmora-ref-highlight')].map(block => block.textContent)
  await expect.poll(marked).toEqual(['段二'])
  await expect.poll(marked).toEqual([])

  const surface = screen.getByRole('textbox', { name: '文档内容' })
  fireEvent.focusIn(surface)
  const toolbar = within(screen.getByRole('toolbar', { name: '格式' }))
  fireEvent.click(toolbar.getByRole('button', { name: '分隔线' }))
  await shown().toContain('编辑中...')
  fireEvent.keyDown(surface, { key: 's', ctrlKey: true })
  await expect.poll(() => saves).toEqual([['# 题\n\n---\n\n段一\n\n段二', '# 题\n\n段一\n\n段二']])
  fireEvent.focusOut(surface)
  await shown().toMatch(/已保存 \d\d:\d\d:\d\d由 AI 生成16 \/ 100$/)

  const select = (element: Element) => {
    getSelection()!.selectAllChildren(element)
    fireEvent(document, new Event('selectionchange'))
  }
  select(screen.getByText('段二'))
  fireEvent.click(screen.getByRole('button', { name: '添加至对话' }))
  expect(toast.getToasts().at(-1)).toMatchObject({ title: '输入框未就绪' })
  const chips: object[] = []
  useWorkspaceStore.getState().setInsertChipToComposer(chip => void chips.push(chip))
  fireEvent.click(screen.getByRole('button', { name: '添加至对话' }))
  expect(chips).toEqual([
    { name: 'a.md#L7', path: 'knowledge/content/a.md#L7', kind: 'text', content: '段二' },
  ])
  expect(screen.queryByRole('button', { name: '添加至对话' })).toBeNull()

  stored = '智能体的版本'
  rerender(<Editor refreshes={1} />)
  await shown().toContain('智能体的版本')
  unmount()
  select(document.body) // A listener that is still there would fail.
})

test('the pictures beside a document are read once, and never from outside its brand', async () => {
  const asked: string[] = []
  const calls: string[] = []
  onTestFinished(() => void vi.unstubAllGlobals())
  vi.stubGlobal(
    'URL',
    class extends URL {
      static createObjectURL = (blob: Blob) => `blob:${blob.type}/${blob.size}`
      static revokeObjectURL = (url: string) => void calls.push(url)
    },
  )
  fakeMain.handle({
    'localfiles:exists': ({ path }) => {
      asked.push(decodeURIComponent(path))
      return path.endsWith('/knowledge/logo.png')
    },
    'localfiles:readBinary': ({ path }) => {
      calls.push(path)
      return { mime: 'image/png', dataUrl: 'data:image/png;base64,aGFsbG8=' }
    },
  })
  const text =
    '![](logo.png)\n\n![](logo.png)\n\n![](../../../c/x.png)\n\n![](a.exe)\n\n![](https://a.cn/b.png)'
  const { container, unmount } = renderScreen(
    <UnifiedFileEditor
      readOnly
      fileKey="a.md"
      fileType="md"
      scene="knowledge"
      filePath="/brands/b/knowledge/图/a.md"
      onLoad={async () => ({ content: text, contentType: 'text' })}
    />,
  )
  const sources = () =>
    [...container.querySelectorAll('img:not(.ProseMirror-separator)')].map(image => image.getAttribute('src'))
  const logo = 'blob:image/png/5'
  await expect.poll(sources).toEqual([logo, logo, '../../../c/x.png', 'a.exe', 'https://a.cn/b.png'])
  const found = '/brands/b/knowledge/logo.png'
  expect([asked, calls]).toEqual([['/brands/b/knowledge/图/logo.png', found], [found]])
  unmount()
  await expect.poll(() => calls.slice(1)).toEqual([logo])
})

test('a link that is added without selected text shows its address', async () => {
  const saves: string[] = []
  const { container } = renderScreen(
    <UnifiedFileEditor
      fileKey="link.md"
      fileType="md"
      scene="knowledge"
      autoSaveDelay={0}
      onLoad={async () => ({ content: '官网', contentType: 'text' })}
      onSave={async text => void saves.push(text)}
    />,
  )
  await expect.poll(() => container.textContent).toBe('官网已保存')
  fireEvent.click(screen.getByRole('button', { name: '链接' }))
  const field = screen.getByRole('textbox', { name: '链接地址' })
  expect(document.activeElement).toBe(field)
  fireEvent.change(field, { target: { value: 'https://a.cn' } })
  await expect.poll(() => saves.at(-1)).toBe('<https://a.cn>官网')
  fireEvent.keyDown(field, { key: 'Enter' })
  expect(screen.queryByRole('textbox', { name: '链接地址' })).toBeNull()
})
