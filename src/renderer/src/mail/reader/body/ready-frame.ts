// Provides the frames that show mail. Loading even an empty one takes the browser several screen refreshes, as
// another process is involved. So an empty frame is always kept ready. No frame shows a second message.

/**
 * Never add `allow-scripts`, here or to any other frame of our origin: with both a mail reaches the bridge of the
 * parent page, and through it all mail of every account.
 */
const SANDBOX = 'allow-same-origin'
const IDLE_LIMIT_MS = 500

/** The prepared frame, loaded and hidden. */
let readyFrame: HTMLIFrameElement | null = null

/** Puts a frame with this page into `place`. It may have loaded already. */
export const placeFrame = (place: Element, page: string): HTMLIFrameElement => {
  const ready = readyFrame?.srcdoc === page ? readyFrame : null
  const frame = ready ?? createFrame(page)
  frame.className = 'body-frame'
  frame.hidden = false
  if (ready) {
    readyFrame = null
    // `moveBefore` keeps the frame loaded. Moved in any other way it would load again.
    place.moveBefore(ready, null)
  } else place.append(frame)
  requestIdleCallback(() => prepareFrame(page), { timeout: IDLE_LIMIT_MS })
  return frame
}

const createFrame = (page: string): HTMLIFrameElement => {
  const frame = document.createElement('iframe')
  frame.setAttribute('sandbox', SANDBOX)
  frame.srcdoc = page
  return frame
}

const prepareFrame = (page: string): void => {
  if (readyFrame?.srcdoc === page) return
  const frame = createFrame(page)
  frame.hidden = true
  const keepReady = (): void => {
    readyFrame?.remove()
    readyFrame = frame
  }
  frame.addEventListener('load', keepReady, { once: true })
  // Outside the body the frame is no part of the page's content.
  document.documentElement.append(frame)
}
