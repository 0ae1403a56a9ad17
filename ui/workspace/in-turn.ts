const lastWork = new Map<string, Promise<unknown>>()

/** Runs the work after all earlier work on the same file, so that concurrent changes do not overwrite each other. */
export function inTurn<T>(filePath: string, work: () => Promise<T>): Promise<T> {
  const result = (lastWork.get(filePath) ?? Promise.resolve()).then(work, work)
  lastWork.set(filePath, result)
  return result
}
