// What a browser does with keys, the wheel and WebRTC, and a window of the application does not.

import type { ProtocolSession } from '../browser/protocol.ts'
import { UI_ORIGIN } from '../content/answer-page-request.ts'

/** The world of the platform's own scripts beside a page: the page sees nothing of it. */
export const PLATFORM_WORLD = 'platform'

export type GuardOptions = Readonly<{ allowsDeveloperTools: boolean }>

// Runs in the page. It travels there as source text, so it uses nothing from outside but its arguments.
const guard = ({ allowsDeveloperTools, uiOrigin }: GuardOptions & Readonly<{ uiOrigin: string }>) => {
  type Key = Event &
    Readonly<
      { key: string; keyCode: number } & Record<'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey', boolean>
    >
  type Target = Readonly<{ isContentEditable?: boolean }>
  type Frame = EventTarget &
    Readonly<{
      navigator: Readonly<{ platform: string }>
      document: Readonly<{ querySelector(selector: string): object | null }>
      top: Readonly<{ postMessage(message: unknown, origin: string): void }>
    }>
  const frame = globalThis as unknown as Frame
  const isTop = Object.is(frame, frame.top)
  const isMac = frame.navigator.platform.startsWith('Mac')
  const commands = isMac ? /^[dfgjklnoprstwy0-9+=_-]$/i : /^([defghjklnoprstw0-9+=_-]|F4)$/i

  /** As the browser reads a key: one that types a letter of another script counts by its place on the keyboard. */
  const nameKey = ({ key, keyCode }: Key): string => {
    const latin = String.fromCharCode(keyCode)
    return /[A-Z0-9]/.test(latin) ? latin : key
  }
  const opensDeveloperTools = (press: Key): boolean => {
    const isChord = isMac ? press.metaKey && press.altKey : press.ctrlKey && press.shiftKey
    return press.key === 'F12' || (isChord && /^[cij]$/i.test(nameKey(press)))
  }
  const isBrowserCommand = (press: Key): boolean => {
    const { ctrlKey, metaKey, altKey, shiftKey, target } = press
    const key = nameKey(press)
    if (opensDeveloperTools(press)) return !allowsDeveloperTools
    if (/^F[13567]$/.test(key)) return true
    // The browser's task manager.
    if (shiftKey && key === 'Escape') return true
    if (altKey) return !isMac && /^(ArrowLeft|ArrowRight|Home)$/.test(key)
    if (!(isMac ? metaKey : ctrlKey)) return false
    // With Shift it clears the browser's data. Alone it deletes a word.
    if (key === 'Delete') return shiftKey
    // In a text field this key underlines; elsewhere it shows the page's source.
    if (/^u$/i.test(key)) return !(target as Target).isContentEditable
    return commands.test(key)
  }
  const refuseCommand = (event: Event) => {
    if (isBrowserCommand(event as Key)) event.preventDefault()
  }
  const isQuestionOpen = () => isTop && frame.document.querySelector('html > [data-message-box]') !== null
  // Always the last to be asked, so that the page's own listeners find the key untouched.
  const askLast = (event: Event) => {
    frame.removeEventListener('keydown', refuseCommand)
    frame.addEventListener('keydown', refuseCommand)
    if (!isQuestionOpen()) return
    // The page below would take the key for a shortcut.
    event.stopImmediatePropagation()
    refuseCommand(event)
  }
  const refuseZoom = (event: Event) => {
    if ((event as Key).ctrlKey) event.preventDefault()
  }
  // The browser's PDF viewer keeps its keys from the page round it, also the one that closes the window.
  const tellPage = (event: Event) => {
    const { key, ctrlKey, metaKey } = event as Key
    if (key === 'Escape' || ctrlKey || metaKey)
      frame.top.postMessage({ type: 'vedovud-embedded-key', key, ctrlKey, metaKey }, uiOrigin)
  }
  if (!isTop) {
    frame.addEventListener('keydown', tellPage, { capture: true })
    // A frame that objects to its own end would look like a press on the window's close button.
    frame.addEventListener('beforeunload', event => event.stopImmediatePropagation(), { capture: true })
  }
  frame.addEventListener('keydown', askLast, { capture: true })
  frame.addEventListener('wheel', refuseZoom, { capture: true, passive: false })
}

// Runs in the page's own world. No policy keeps WebRTC of an older browser from a server that a page may not reach.
const refuseWebRtc = () => {
  const frame = globalThis as unknown as Record<string, unknown>
  // So it is in a frame that only shows what somebody else has written.
  if (frame.origin !== 'null') return
  delete frame.RTCPeerConnection
  delete frame.webkitRTCPeerConnection
}

/** Makes a frame ready before its first script. */
export type PrepareFrame = (frame: ProtocolSession, frameId: string) => Promise<void>

/** Guards the page and all that it embeds: frames of other origins are conversations of their own. */
export const guardFrames = async (
  frame: ProtocolSession,
  options: GuardOptions,
  prepare: PrepareFrame,
): Promise<void> => {
  frame.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const embedded = frame.attached(sessionId)
    const isFrame = targetInfo.type === 'iframe'
    const preparation = isFrame
      ? [guardFrames(embedded, options, prepare), prepare(embedded, targetInfo.targetId)]
      : []
    Promise.all(preparation)
      .then(() => embedded.send('Runtime.runIfWaitingForDebugger'))
      // It went away meanwhile.
      .catch(() => undefined)
  })
  await Promise.all([
    frame.send('Page.enable'),
    frame.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${guard})(${JSON.stringify({ ...options, uiOrigin: UI_ORIGIN })})`,
      worldName: PLATFORM_WORLD,
      runImmediately: true,
    }),
    frame.send('Page.addScriptToEvaluateOnNewDocument', { source: `(${refuseWebRtc})()` }),
    frame.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      // Workers and worklets wait too, also where a filter leaves them out, and then nobody lets them run.
      filter: [{}],
    }),
  ])
}
