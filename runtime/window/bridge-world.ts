// Runs in an isolated world that shares the page's DOM but none of its objects. Only this world can call the runtime;
// a detached element carries messages between the two worlds.
import { portEvent } from './messages'

declare const velmoraToRuntime: (message: string) => void

export interface BridgeWorld {
  toPage(message: string): void
  takeFile(id: number): File | undefined
  chooseFiles(options: { many: boolean; accept: string }): Promise<File[]>
  /** Creates an input that the runtime then fills with a file. */
  openFileInput(name: string): HTMLInputElement
  /** Reads the file of the named input and passes its content to the page. */
  giveContentToPage(name: string, type: string): Promise<void>
  /** Returns a URL from which the page can fetch the file of the named input. */
  createFileUrl(name: string, type: string): string
  /** The same for the content of a data URL. */
  createUrl(dataUrl: string, type: string): string
  /** Downloads an empty file, which opens the engine's save dialog. Returns the download's address. */
  askWhereToSave(name: string): string
}

const port = document.createElement('input')
port.type = 'file'
port.addEventListener('out', event => velmoraToRuntime((event as CustomEvent).detail))

const files = new Map<number, File>()
port.addEventListener('file', event => files.set((event as CustomEvent).detail, port.files![0]))

const inputs = new Map<string, HTMLInputElement>()

function takeInputFile(name: string, type: string) {
  const file = inputs.get(name)!.files![0]
  inputs.delete(name)
  return file.slice(0, file.size, type)
}

const world: BridgeWorld = {
  toPage: detail => port.dispatchEvent(new CustomEvent('in', { detail })),

  takeFile(id) {
    const file = files.get(id)
    files.delete(id)
    return file
  },

  chooseFiles: ({ many, accept }) =>
    new Promise(resolve => {
      const input = Object.assign(document.createElement('input'), { type: 'file', multiple: many, accept })
      input.addEventListener('change', () => resolve([...input.files!]))
      input.addEventListener('cancel', () => resolve([]))
      input.click()
    }),

  openFileInput(name) {
    const input = Object.assign(document.createElement('input'), { type: 'file' })
    inputs.set(name, input)
    return input
  },

  async giveContentToPage(name, type) {
    const reader = new FileReader()
    await new Promise((resolve, reject) => {
      reader.onload = resolve
      reader.onerror = reject
      reader.readAsDataURL(takeInputFile(name, type))
    })
    port.dispatchEvent(new CustomEvent('file-content', { detail: [name, reader.result] }))
  },

  createFileUrl: (name, type) => URL.createObjectURL(takeInputFile(name, type)),

  createUrl(dataUrl, type) {
    const bytes = Uint8Array.from(atob(dataUrl.split(',')[1]), character => character.charCodeAt(0))
    return URL.createObjectURL(new Blob([bytes], { type }))
  },

  askWhereToSave(name) {
    const href = URL.createObjectURL(new Blob())
    Object.assign(document.createElement('a'), { href, download: name }).click()
    return href
  },
}

if (window === top) {
  Object.assign(globalThis, world)
  dispatchEvent(new FocusEvent(portEvent, { relatedTarget: port }))
}
