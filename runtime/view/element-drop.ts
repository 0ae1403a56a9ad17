import type { RuntimePage } from '../window/private-channel'
import type { FileDrag, FromElement } from './messages'

const steps = {
  dragenter: 'dragEnter',
  dragover: 'dragOver',
  dragleave: 'dragCancel',
  drop: 'drop',
} as const satisfies Record<string, FileDrag['type']>

/** Forwards files that the user drags onto the canvas from another program. */
export function forwardDroppedFiles(
  canvas: HTMLCanvasElement,
  pathOf: RuntimePage['pathOfDroppedFile'],
  send: (message: FromElement) => void,
) {
  for (const [name, type] of Object.entries(steps) as [keyof typeof steps, FileDrag['type']][])
    canvas.addEventListener(name, async event => {
      const { dataTransfer, offsetX: x, offsetY: y } = event
      if (!dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      event.stopPropagation()
      const files = await Promise.all([...dataTransfer.files].map(pathOf))
      send({ type: 'drag', drag: { type, x, y, files: files.filter(Boolean) } })
    })
}
