import type { AgentAppEvent, StreamMessage, WorkerIdentity } from '../../common/agent/messages'
import type { AppWindow } from '../../runtime/types'
import { log } from '../base/log'
import { sendToWindow } from '../base/window-events'
import { workerKey } from './worker-pool'

export type AgentWindow = Pick<AppWindow, 'send'>

interface StreamRoute {
  worker: WorkerIdentity
  threadId: string
  window: AgentWindow
}

/** Knows which window opened which stream. A route outlives its worker, so that the stream can be re-attached. */
export class StreamRoutes {
  readonly #windows = new Map<string, AgentWindow>()
  readonly #routes = new Map<string, StreamRoute>()

  addWindow(id: string, window: AgentWindow) {
    this.#windows.set(id, window)
  }

  removeWindow(id: string) {
    this.#windows.delete(id)
  }

  /** A stream of a window that is not registered gets no route, so its chunks are dropped. */
  bind(streamId: string, route: StreamRoute) {
    if ([...this.#windows.values()].includes(route.window)) this.#routes.set(streamId, route)
  }

  /** Removes the stream's route and returns it. */
  unbind(streamId: string) {
    const route = this.#routes.get(streamId)
    this.#routes.delete(streamId)
    return route
  }

  has(streamId: string) {
    return this.#routes.has(streamId)
  }

  streamsOfWindow(window: AgentWindow) {
    return [...this.#routes].filter(([, route]) => route.window === window).map(([streamId]) => streamId)
  }

  streamsOf(worker: WorkerIdentity, threadId: string) {
    return [...this.#routes]
      .filter(([, route]) => route.threadId === threadId && workerKey(route.worker) === workerKey(worker))
      .map(([streamId]) => streamId)
  }

  deliver(message: StreamMessage) {
    const route = this.#routes.get(message.streamId)
    if (route) sendToWindow(route.window, 'agent-transport:stream-chunk', message)
    else log.silly(`[AgentIpcBridge] streamId ${message.streamId} not registered`)
  }

  broadcast(event: AgentAppEvent) {
    for (const window of this.#windows.values()) sendToWindow(window, 'agent:app-event', event)
  }
}
