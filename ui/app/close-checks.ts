import { desktopAPI } from '../bridge'

/** Resolves to whether the window may close. The check may finish work or ask the user first. */
type CloseCheck = () => Promise<boolean>

const checks = new Set<CloseCheck>()
let stopListening: (() => void) | undefined
let isAnswering = false

/** Runs the check whenever the user wants to close the window. Returns the function that removes the check. */
export function checkBeforeClose(check: CloseCheck) {
  checks.add(check)
  stopListening ??= desktopAPI.window.onCloseRequest(() => void answerCloseRequest().catch(logFailure))
  return () => {
    checks.delete(check)
    if (checks.size) return
    stopListening?.()
    stopListening = undefined
  }
}

async function answerCloseRequest() {
  await desktopAPI.window.acceptCloseRequest()
  if (isAnswering) return
  isAnswering = true
  try {
    // The latest comes first, so that documents are saved before the user agrees to stop a run.
    for (const check of [...checks].reverse())
      if (!(await check())) return await desktopAPI.window.cancelClose()
    await desktopAPI.window.confirmClose()
  } finally {
    isAnswering = false
  }
}

export const logFailure = (error: unknown) =>
  console.error('[CloseGuard] The main process could not be told:', error)
