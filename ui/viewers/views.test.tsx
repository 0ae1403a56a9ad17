// @vitest-environment jsdom
import { act, fireEvent, screen, waitFor } from '@testing-library/react'
import { expect, test } from 'vitest'
import { AppError } from '../../common/app-error'
import { wordDocument } from '../../main/knowledge/import/testing-documents'
import { fakeMain } from '../testing-bridge'
import { renderScreen } from '../testing-screen'

const { CsvSheetRenderer } = await import('./csv-sheet-renderer')
const { DocxViewerRenderer } = await import('./docx-viewer-renderer')
const { ImageViewerRenderer } = await import('./image-viewer-renderer')
const { LocalFileViewerModal } = await import('./local-file-viewer-modal')
const { PdfErrorBoundary } = await import('./pdf-error-boundary')
const { useWorkspaceStore } = await import('../workspace-store')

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

async function wordFile(html: string) {
  const { buffer, byteOffset, byteLength } = await wordDocument(html)
  return buffer.slice(byteOffset, byteOffset + byteLength) as ArrayBuffer
}

test('only the web links of a Word document work', async () => {
  const source = await wordFile(
    '<p><a href="https://a.cn/x">官网</a><a href="file:///etc/passwd">文件</a><a href="javascript:alert(1)">脚本</a></p>',
  )
  const { container } = renderScreen(<DocxViewerRenderer source={source} />)
  const pages = () => container.querySelector('[data-select-all]')!.shadowRoot
  await waitFor(() => expect(pages()?.textContent).toContain('官网'))
  const links = [...pages()!.querySelectorAll('a')].map(link => [
    link.textContent,
    link.getAttribute('href'),
    link.target,
  ])
  expect(links).toEqual([
    ['官网', 'https://a.cn/x', '_blank'],
    ['文件', null, ''],
    ['脚本', null, ''],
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
