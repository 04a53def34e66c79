// A page in a frame may ask the user something in a dialog, which holds the whole window until it is answered. A page that
// asks again at once runs no further, or the user could do nothing else any more.

import type { ProtocolSession } from '../browser/protocol.ts'
import type { Page } from './pages.ts'

const LEAST_PAUSE_MS = 2000

export const limitFrameDialogs = ({ session: page, targetId }: Page): void => {
  const frames = new Map<string, ProtocolSession>()
  const lastEnds = new Map<string, number>()

  const stop = async (frameId: string): Promise<void> => {
    const guilty = frames.get(frameId)
    // It may also be a frame inside one of them.
    const stopped = guilty ? [guilty] : [...frames.values()]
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
    // It is told so for each dialog that it still opens, or has gone meanwhile.
    if (pauseMs < LEAST_PAUSE_MS) stop(frameId).catch(() => undefined)
  })
  page.on('Page.javascriptDialogClosed', ({ frameId }) => void lastEnds.set(frameId, performance.now()))
}
