import { rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { Session } from './engine/protocol'
import { chooseFiles, chooseFolder, chooseSavePath, type Occasion, showSystemMessage } from './system-dialogs'
import type { AppWindow, Dialogs, FileFilter, SaveTarget } from './types'
import { withEngineFileDialog } from './window/file-inputs'
import type { MessageDialog } from './window/message-dialog'
import type { OwnPage } from './window/page'

interface DialogDependencies {
  pageOf(window: AppWindow): OwnPage
  /** Opens a small window for a message that has no parent window. */
  openMessageWindow(title: string): Promise<AppWindow>
  /** Returns the id of the process that draws the windows. */
  browserId(): number | undefined
}

let lastMessageId = 0

export function createDialogs({ pageOf, openMessageWindow, browserId }: DialogDependencies): Dialogs {
  /** Each window's open file dialog, which can take a second to appear. */
  const openDialogs = new Map<AppWindow, Promise<void>>()

  /** Waits until the window has no file dialog. Returns the function that ends the new dialog's turn. */
  async function takeTurn(parent: AppWindow) {
    while (openDialogs.has(parent)) await openDialogs.get(parent)
    const { promise, resolve } = Promise.withResolvers<void>()
    openDialogs.set(parent, promise)
    return () => {
      openDialogs.delete(parent)
      resolve()
    }
  }

  /** Asks by the system's dialog, or by the engine's where there is none, once `content` has resolved. */
  async function ask<Choice>(
    parent: AppWindow,
    bySystem: (occasion: Occasion) => Promise<Choice | undefined>,
    byEngine: () => Promise<Choice>,
    content?: Promise<unknown>,
  ): Promise<Choice> {
    const turn = content ? content.then(() => takeTurn(parent)) : takeTurn(parent)
    try {
      const chosen = await bySystem({ parent, browserId: browserId(), turn })
      await turn
      return chosen === undefined ? await byEngine() : chosen
    } finally {
      turn.then(
        end => end(),
        () => {},
      )
    }
  }

  return {
    async openFiles(parent, { many = false, filters = [] }) {
      if (openDialogs.has(parent)) return []
      return ask(
        parent,
        occasion => chooseFiles(occasion, many, filters),
        () => askEngineForFiles(pageOf(parent), many, filters),
      )
    },

    async openFolder(parent) {
      if (openDialogs.has(parent)) return null
      return ask(parent, chooseFolder, async () => {
        // As a last resort, the user saves a placeholder file, whose path names the folder.
        const file = await askWhereToSave(pageOf(parent), '选择此文件夹')
        if (!file) return null
        await rm(file, { force: true })
        return dirname(file)
      })
    },

    saveFile(parent, { name, filters, content }) {
      return ask<SaveTarget | null>(
        parent,
        async occasion => {
          const path = await chooseSavePath(occasion, name, filters)
          return path ? { path, isEmptied: false } : (path as null | undefined)
        },
        async () => {
          const path = await askWhereToSave(pageOf(parent), name)
          return path ? { path, isEmptied: true } : null
        },
        content,
      )
    },

    async message(parent, options) {
      const { title = '', message, detail = '', buttons } = options
      const cancelButton = options.cancelButton ?? buttons.length - 1
      let window = parent
      try {
        window ??= await openMessageWindow(title)
      } catch (error) {
        // A browser that is missing or does not start cannot draw the message either.
        if (await showSystemMessage(title, `${message}\n\n${detail}`.trim())) return cancelButton
        throw error
      }
      if (window.isLoading) await new Promise<void>(resolve => window.on('didFinishLoad', resolve))
      const button = await showMessage(pageOf(window), {
        defaultButton: 0,
        ...options,
        cancelButton,
        id: ++lastMessageId,
      })
      if (!parent) window.destroy()
      return button
    },
  }
}

async function askEngineForFiles(page: OwnPage, many: boolean, filters: FileFilter[]): Promise<string[]> {
  const options = { many, accept: acceptedTypes(filters) }
  const files = await withEngineFileDialog(page, () => page.call('chooseFiles', options))
  if (!files.objectId) return []
  const { result } = await page.session.send('Runtime.getProperties', {
    objectId: files.objectId,
    ownProperties: true,
  })
  const entries = result.filter(({ name }) => /^\d+$/.test(name))
  return Promise.all(entries.map(({ value }) => page.pathOf(value!)))
}

/** Returns the value of an `accept` attribute. It is empty if any filter accepts all files. */
function acceptedTypes(filters: FileFilter[]): string {
  const extensions = filters.flatMap(filter => filter.extensions)
  return extensions.includes('*') ? '' : extensions.map(extension => `.${extension}`).join()
}

/** The engine shows a save dialog only for downloads, so this downloads an empty file and returns its path. */
async function askWhereToSave(page: OwnPage, name: string): Promise<string | null> {
  const { browser } = page
  await browser.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true })
  return new Promise((resolve, reject) => {
    const stop = watchDownloads(browser, (url, path) => {
      address.then(own => {
        if (own !== url) return
        stop()
        resolve(path)
      }, reject)
    })
    const address = page.call('askWhereToSave', name).then(({ value }) => value as string)
    address.catch(reject)
  })
}

function watchDownloads(browser: Session, onEnd: (url: string, path: string | null) => void) {
  const urls = new Map<string, string>()
  const offs = [
    browser.on('Browser.downloadWillBegin', ({ guid, url }) => urls.set(guid, url)),
    browser.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
      const url = urls.get(guid)
      if (url && state !== 'inProgress') onEnd(url, state === 'completed' && filePath ? filePath : null)
    }),
  ]
  return () => {
    for (const off of offs) off()
  }
}

function showMessage(page: OwnPage, options: MessageDialog): Promise<number> {
  const channel = page.privateChannel('message-dialog')
  return new Promise(resolve => {
    const finish = (button: number) => {
      stopListening()
      stopWaiting()
      resolve(button)
    }
    const stopListening = channel.on(({ id, button }) => id === options.id && finish(button))
    const stopWaiting = page.onDocumentGone(() => finish(options.cancelButton))
    channel.send(options)
  })
}
