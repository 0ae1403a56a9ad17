export const IMAGE_VALIDATION = {
  types: ['image/jpeg', 'image/png'],
  minWidth: 450,
  minHeight: 300,
  maxBytes: 5 * 1024 * 1024,
  maxCovers: 3,
}

const ASPECT_RATIO = 3 / 2
const PREVIEW_SHORT_SIDE = 720

/** A picked file that has passed the checks. */
export interface Picture {
  dataUri: string
  /** A small copy for the screen. Redrawing a large photo in every frame would make dragging stutter. */
  previewUri: string
  width: number
  height: number
}

/** Every value is a fraction of the picture's width or height. */
export interface CropRectangle {
  x: number
  y: number
  width: number
  height: number
}

/** Returns the file's picture. Throws an error with a message for the user if it cannot be a cover. */
export async function validateImage(file: File): Promise<Picture> {
  const { types, maxBytes, minWidth, minHeight } = IMAGE_VALIDATION
  if (!types.includes(file.type)) throw new Error('仅支持 JPG/JPEG/PNG 格式')
  if (file.size > maxBytes) throw new Error('图片大小不能超过 5MB')
  const dataUri = await readAsDataUri(file)
  const image = await loadImage(dataUri)
  const { naturalWidth: width, naturalHeight: height } = image
  if (width < minWidth || height < minHeight) throw new Error('图片尺寸需大于 450×300')
  return { dataUri, previewUri: await shrink(image), width, height }
}

async function shrink(image: HTMLImageElement) {
  const { naturalWidth: width, naturalHeight: height } = image
  const scale = Math.min(1, PREVIEW_SHORT_SIDE / Math.min(width, height))
  const canvas = new OffscreenCanvas(Math.round(width * scale), Math.round(height * scale))
  const context = canvas.getContext('2d')!
  context.imageSmoothingQuality = 'medium'
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  return readAsDataUri(await canvas.convertToBlob())
}

/** Returns the largest centred 3:2 region. */
export function initialRectangle(picture: Pick<Picture, 'width' | 'height'>): CropRectangle {
  const ratio = picture.width / picture.height
  const width = Math.min(1, ASPECT_RATIO / ratio)
  const height = Math.min(1, ratio / ASPECT_RATIO)
  return { x: (1 - width) / 2, y: (1 - height) / 2, width, height }
}

/** Moves the rectangle, but no further than to the picture's edges. */
export const moveRectangle = (
  { x, y, width, height }: CropRectangle,
  dx: number,
  dy: number,
): CropRectangle => ({
  x: Math.max(0, Math.min(1 - width, x + dx)),
  y: Math.max(0, Math.min(1 - height, y + dy)),
  width,
  height,
})

/** Returns the region at full resolution, as a PNG data URL. */
export async function cropImage(dataUri: string, { x, y, width, height }: CropRectangle): Promise<string> {
  const image = await loadImage(dataUri)
  // The small addend keeps a rounding error from costing a whole pixel.
  const pixels = (fraction: number, whole: number) => Math.floor(fraction * whole + 1e-6)
  const { naturalWidth, naturalHeight } = image
  const canvas = new OffscreenCanvas(pixels(width, naturalWidth), pixels(height, naturalHeight))
  canvas.getContext('2d')!.drawImage(image, -pixels(x, naturalWidth), -pixels(y, naturalHeight))
  return readAsDataUri(await canvas.convertToBlob({ type: 'image/png' }))
}

const readAsDataUri = (blob: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(new Error('文件读取失败'))
    reader.readAsDataURL(blob)
  })

const loadImage = (dataUri: string) =>
  new Promise<HTMLImageElement>((resolve, reject) => {
    const image = new Image()
    image.onload = () => resolve(image)
    image.onerror = () => reject(new Error('图片加载失败'))
    image.src = dataUri
  })
