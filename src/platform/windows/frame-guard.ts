// What a browser does with keys and the wheel, and a window of the application does not.

import type { ProtocolSession } from '../browser/protocol.ts'

/** The world of the platform's own scripts beside a page: the page sees nothing of it. */
export const PLATFORM_WORLD = 'platform'

// Runs in the page. Only types that both sides know may stand in it.
const guard = () => {
  type Key = Event & Readonly<{ key: string; ctrlKey: boolean; metaKey: boolean; altKey: boolean }>
  type Frame = EventTarget & Readonly<{ navigator: Readonly<{ platform: string }> }>
  const frame = globalThis as unknown as Frame
  const isMac = frame.navigator.platform.startsWith('Mac')
  const commands = isMac ? /^[dfgjklnoprstwy0-9+=_-]$/i : /^([defghjklnoprstw0-9+=_-]|F4|Delete)$/i

  const isBrowserCommand = ({ key, ctrlKey, metaKey, altKey, target }: Key): boolean => {
    if (/^F[13567]$/.test(key)) return true
    if (altKey) return !isMac && /^(ArrowLeft|ArrowRight|Home)$/.test(key)
    if (!(isMac ? metaKey : ctrlKey)) return false
    // In a text field this key underlines; elsewhere it shows the page's source.
    if (/^u$/i.test(key)) return !(target as unknown as { isContentEditable?: boolean }).isContentEditable
    return commands.test(key)
  }
  const refuseCommand = (event: Event) => {
    if (isBrowserCommand(event as Key)) event.preventDefault()
  }
  // Always the last to be asked, so that the page's own listeners find the key untouched.
  const askLast = () => {
    frame.removeEventListener('keydown', refuseCommand)
    frame.addEventListener('keydown', refuseCommand)
  }
  const refuseZoom = (event: Event) => {
    if ((event as Key).ctrlKey) event.preventDefault()
  }
  frame.addEventListener('keydown', askLast, { capture: true })
  frame.addEventListener('wheel', refuseZoom, { capture: true, passive: false })
}

/** Guards the page and all that it embeds: frames of other origins are conversations of their own. */
export const guardFrames = async (frame: ProtocolSession): Promise<void> => {
  frame.on('Target.attachedToTarget', ({ sessionId }) => {
    const embedded = frame.attached(sessionId)
    guardFrames(embedded)
      .then(() => embedded.send('Runtime.runIfWaitingForDebugger'))
      // It went away meanwhile.
      .catch(() => undefined)
  })
  await Promise.all([
    frame.send('Page.enable'),
    frame.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${guard})()`,
      worldName: PLATFORM_WORLD,
      runImmediately: true,
    }),
    frame.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }],
    }),
  ])
}
