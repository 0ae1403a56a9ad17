import type { Picture, ViewSize } from './messages'

/** Draws the pictures of a page in the order in which they were taken. */
export class PictureCanvas {
  readonly canvas = document.createElement('canvas')
  /** Exists from the first picture on, because it takes megabytes and the time to fill them. */
  #context: CanvasRenderingContext2D | undefined
  #ratio = 1
  #drawing: Promise<void> = Promise.resolve()
  #patch: { image: ImageBitmap; picture: Picture } | undefined

  resize({ width, height, ratio }: ViewSize) {
    const { canvas } = this
    const before = this.#context && canvas.width && canvas.height ? this.#copy() : undefined
    this.#ratio = ratio
    canvas.width = Math.round(width * ratio)
    canvas.height = Math.round(height * ratio)
    canvas.style.width = `${canvas.width / ratio}px`
    canvas.style.height = `${canvas.height / ratio}px`
    if (!this.#context) return
    this.#clear(this.#context)
    // Keeps the old picture until one of the new size arrives.
    if (before) this.#context.drawImage(before, 0, 0)
  }

  draw(picture: Picture, file: Blob) {
    const decoded = createImageBitmap(file)
    this.#drawing = this.#drawing.then(async () => this.#show(picture, await decoded)).catch(reportError)
  }

  #show(picture: Picture, image: ImageBitmap) {
    this.#put(picture, image)
    if (picture.kind === 'patch') {
      this.#patch?.image.close()
      this.#patch = { image, picture }
      return
    }
    image.close()
    if (picture.isBehindPatch && this.#patch) this.#put(this.#patch.picture, this.#patch.image)
  }

  #put({ box, kind }: Picture, image: ImageBitmap) {
    const ratio = this.#ratio
    const context = this.#context ?? this.#start()
    const width = deviceLength(box.width * ratio, image.width)
    const height = deviceLength(box.height * ratio, image.height)
    if (kind !== 'patch' && (width < this.canvas.width || height < this.canvas.height)) {
      // A debugger has made the page smaller than its view, so the rest is cleared.
      context.fillRect(width, 0, this.canvas.width, this.canvas.height)
      context.fillRect(0, height, this.canvas.width, this.canvas.height)
    }
    context.drawImage(image, Math.round(box.x * ratio), Math.round(box.y * ratio), width, height)
  }

  #start() {
    this.#context = this.canvas.getContext('2d', { alpha: false })!
    this.#clear(this.#context)
    return this.#context
  }

  #clear(context: CanvasRenderingContext2D) {
    context.fillStyle = '#fff'
    context.fillRect(0, 0, this.canvas.width, this.canvas.height)
  }

  #copy() {
    const copy = new OffscreenCanvas(this.canvas.width, this.canvas.height)
    copy.getContext('2d')!.drawImage(this.canvas, 0, 0)
    return copy
  }
}

/** Stretching an image by a fraction of a pixel would blur all of it. */
const deviceLength = (wanted: number, ofImage: number) =>
  Math.abs(wanted - ofImage) < 1 ? ofImage : Math.round(wanted)
