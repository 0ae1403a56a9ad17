// @vitest-environment jsdom
import { fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import { renderScreen } from '../testing-screen'
import '../testing-bridge'

const { DocxViewerRenderer } = await import('./docx-viewer-renderer')
const { ImageViewerRenderer } = await import('./image-viewer-renderer')

test('a damaged Word document or picture says so, and the next file is shown', async () => {
  renderScreen(<DocxViewerRenderer source={new ArrayBuffer(8)} />)
  expect(await screen.findByText('文档渲染失败')).toBeTruthy()

  const { rerender } = renderScreen(<ImageViewerRenderer url="blob:damaged" />)
  fireEvent.error(screen.getByRole('img'))
  screen.getByText('图片加载失败')
  rerender(<ImageViewerRenderer url="blob:sound" />)
  screen.getByRole('img')
})
