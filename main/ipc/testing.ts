import { readFileSync } from 'node:fs'
import type { IpcResult } from '../../common/ipc/request'
import type { Application, AppWindow, IpcEvent } from '../../runtime/types'

/** Creates a fake application that only handles requests. `ask` sends a request the way a page does. */
export function createTestApplication(parts: Partial<Application> = {}) {
  const handlers = new Map<string, (event: IpcEvent, value: unknown) => unknown>()
  const application = {
    ipc: {
      handle: (channel, handler) => void handlers.set(channel, handler),
      contentOf: (path, type) => `data:${type};base64,${readFileSync(path, 'base64')}`,
    },
    ...parts,
  } as Application
  const sender = {} as AppWindow
  const ask = async (channel: string, value?: unknown) =>
    (await handlers.get(channel)!({ sender }, value)) as IpcResult<any>
  return { application, ask }
}
