// Keeps a window from doing what a browser does with keys, the wheel and WebRTC.

import type { ProtocolSession } from '../browser/protocol.ts'
import { UI_ORIGIN } from '../content/answer-page-request.ts'

/** The isolated world of the platform's own scripts, of which the page sees nothing. */
export const PLATFORM_WORLD = 'platform'

export type GuardOptions = Readonly<{ allowsDeveloperTools: boolean }>

// Runs in the page. It is sent there as source text, so it uses nothing from outside but its arguments.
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

  /** Names a key as the browser does: one that types a letter of another script counts by its place on the keyboard. */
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
    // Shift+Escape opens the browser's task manager.
    if (shiftKey && key === 'Escape') return true
    if (altKey) return !isMac && /^(ArrowLeft|ArrowRight|Home)$/.test(key)
    if (!(isMac ? metaKey : ctrlKey)) return false
    // With Shift this key clears the browser's data. Alone it deletes a word.
    if (key === 'Delete') return shiftKey
    // In a text field this key underlines; elsewhere it shows the page's source.
    if (/^u$/i.test(key)) return !(target as Target).isContentEditable
    return commands.test(key)
  }
  const refuseCommand = (event: Event) => {
    if (isBrowserCommand(event as Key)) event.preventDefault()
  }
  const isQuestionOpen = () => isTop && frame.document.querySelector('html > [data-message-box]') !== null
  // Registered again for each event, so that it runs last and the page's own listeners get the key first.
  const refuseLast = (event: Event) => {
    frame.removeEventListener('keydown', refuseCommand)
    frame.addEventListener('keydown', refuseCommand)
    if (!isQuestionOpen()) return
    // The page below would treat the key as a shortcut.
    event.stopImmediatePropagation()
    refuseCommand(event)
  }
  const refuseZoom = (event: Event) => {
    if ((event as Key).ctrlKey) event.preventDefault()
  }
  // The browser's PDF viewer does not pass its keys on to the page around it, not even the one that closes the window.
  const forwardKey = (event: Event) => {
    const { key, ctrlKey, metaKey } = event as Key
    if (key === 'Escape' || ctrlKey || metaKey)
      frame.top.postMessage({ type: 'vedovud-embedded-key', key, ctrlKey, metaKey }, uiOrigin)
  }
  if (!isTop) {
    frame.addEventListener('keydown', forwardKey, { capture: true })
    // A frame that objects to its own end would look like a press on the window's close button.
    frame.addEventListener('beforeunload', event => event.stopImmediatePropagation(), { capture: true })
  }
  frame.addEventListener('keydown', refuseLast, { capture: true })
  frame.addEventListener('wheel', refuseZoom, { capture: true, passive: false })
}

// Removes WebRTC. Runs in the page's own world. In older browsers no policy keeps WebRTC from servers that a page may
// not reach.
const refuseWebRtc = () => {
  const frame = globalThis as unknown as Record<string, unknown>
  // Only a frame with foreign content has this origin.
  if (frame.origin !== 'null') return
  delete frame.RTCPeerConnection
  delete frame.webkitRTCPeerConnection
}

/** Makes a frame ready before its first script. */
export type PrepareFrame = (frame: ProtocolSession, frameId: string) => Promise<void>

/** Guards the page and everything that it embeds: frames of other origins have sessions of their own. */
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
      // The frame is gone by now.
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
      // Workers and worklets wait too, even if a filter leaves them out, and then nothing would let them run.
      filter: [{}],
    }),
  ])
}
