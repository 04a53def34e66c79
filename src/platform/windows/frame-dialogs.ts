// Limits the dialogs of pages in frames. Such a dialog blocks the whole window until it is answered. The scripts of a
// page that opens one again at once are stopped, or the user could do nothing else any more.

import type { ProtocolSession } from '../browser/protocol.ts'
import type { Page } from './pages.ts'

const LEAST_PAUSE_MS = 2000

export const limitFrameDialogs = ({ session: page, targetId }: Page): void => {
  const frames = new Map<string, ProtocolSession>()
  const lastEnds = new Map<string, number>()

  const stop = async (frameId: string): Promise<void> => {
    const foreignFrame = frames.get(frameId)
    // The frame may also lie inside one of these.
    const stopped = foreignFrame ? [foreignFrame] : [...frames.values()]
    await Promise.all([
      ...stopped.flatMap(frame => [
        frame.send('Emulation.setScriptExecutionDisabled', { value: true }),
        frame.send('Runtime.terminateExecution'),
      ]),
      page.send('Page.handleJavaScriptDialog', { accept: false }),
    ])
  }

  page.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    // Workers of the window itself are no frames, and go on.
    if (targetInfo.type !== 'iframe') return
    const frame = page.attached(sessionId)
    frames.set(targetInfo.targetId, frame)
    void frame.ended.then(() => {
      frames.delete(targetInfo.targetId)
      lastEnds.delete(targetInfo.targetId)
    })
  })
  page.on('Page.javascriptDialogOpening', ({ frameId, type }) => {
    if (frameId === targetId || type === 'beforeunload') return
    const pauseMs = performance.now() - (lastEnds.get(frameId) ?? -LEAST_PAUSE_MS)
    // Fails if the frame is gone by now. It runs again for each further dialog.
    if (pauseMs < LEAST_PAUSE_MS) stop(frameId).catch(() => undefined)
  })
  page.on('Page.javascriptDialogClosed', ({ frameId }) => void lastEnds.set(frameId, performance.now()))
}
