import type { IpcResult } from '../../common/ipc/request'
import { desktopAPI } from '../bridge'
import { unwrapIpcResult } from '../requests/ipc-result'

type Group = Record<string, (input: never) => Promise<IpcResult<unknown>>>
type Unwrapped<G extends Group> = {
  [Name in keyof G]: (
    input: Parameters<G[Name]>[0],
  ) => Promise<Awaited<ReturnType<G[Name]>> extends IpcResult<infer Data> ? Data : never>
}

/** Wraps every method of a bridge group so that it returns the data. A failure is shown, reported and thrown. */
const unwrapGroup = <G extends Group>(group: G) =>
  Object.fromEntries(
    Object.entries(group).map(([name, call]) => [
      name,
      async (input: never) => unwrapIpcResult(await call(input)),
    ]),
  ) as Unwrapped<G>

export const brandIndexApi = unwrapGroup(desktopAPI.brandIndex)
export const emotionApi = unwrapGroup(desktopAPI.emotion)
export const preferenceInsightApi = unwrapGroup(desktopAPI.preferenceIndex)
