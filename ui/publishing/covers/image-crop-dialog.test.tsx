// @vitest-environment jsdom
import { fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { renderScreen } from '../../testing-screen'

const { ImageCropDialog } = await import('./image-crop-dialog')

test('the chosen part follows the pointer and the arrow keys, and stays inside the picture', () => {
  const onConfirm = vi.fn()
  const picture = { id: 'a', dataUri: '', previewUri: '', width: 600, height: 1600 }
  renderScreen(
    <ImageCropDialog picture={picture} isSaving={false} onConfirm={onConfirm} onClose={() => {}} />,
  )
  const frame = screen.getByLabelText('拖拽移动裁剪区域')
  frame.getBoundingClientRect = () => new DOMRect(0, 0, 150, 400)
  frame.setPointerCapture = () => {}
  fireEvent.load(frame.querySelector('img')!)
  /** Returns how far the top edge of the chosen part is from that of the picture. */
  const top = () => {
    fireEvent.click(screen.getByText('确认上传'))
    return onConfirm.mock.lastCall![0].y * picture.height
  }
  fireEvent.pointerDown(frame, { button: 0, clientX: 70, clientY: 200 })
  const tops = [100, 200, 260].map(clientY => {
    fireEvent.pointerMove(frame, { clientX: 90, clientY })
    return top()
  })
  fireEvent.lostPointerCapture(frame)
  fireEvent.pointerMove(frame, { clientX: 70, clientY: 0 })
  fireEvent.keyDown(frame, { key: 'ArrowUp' })
  expect([...tops, top()]).toEqual([200, 600, 840, 808].map(value => expect.closeTo(value)))
})
