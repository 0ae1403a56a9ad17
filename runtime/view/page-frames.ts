import type { Connection, Session } from '../engine/protocol'

/**
 * Calls `prepare` for the page's session and, before they run any script, for the session of every frame of another
 * site. Such frames live in other processes, and nothing that is set on the page's session reaches them.
 */
export async function prepareEveryProcess(
  connection: Connection,
  session: Session,
  prepare: (session: Session) => Promise<unknown>,
): Promise<void> {
  session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const child = connection.session(sessionId)
    const isFrame = targetInfo.type === 'iframe'
    // Commands run in order, and a paused frame replies to none of them, so this must not be awaited.
    if (isFrame) prepareEveryProcess(connection, child, prepare).catch(() => {})
    child
      .send('Runtime.runIfWaitingForDebugger')
      // Workers are attached too, and an attached service worker would never stop.
      .then(() => (isFrame ? undefined : session.send('Target.detachFromTarget', { sessionId })))
      .catch(() => {})
  })
  await Promise.all([
    prepare(session),
    session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
  ])
}
