// The frames that show mail. Loading one takes the browser several frames of the screen, however little it holds: another
// process has a say in it. So an empty one is always ready. None shows a second message.

/**
 * Never add `allow-scripts`, here or to any other frame of our origin: with both a mail reaches the bridge of the
 * parent page, and through it all mail of every account.
 */
const SANDBOX = 'allow-same-origin'
const IDLE_LIMIT_MS = 500

/** Loaded and hidden. */
let readyFrame: HTMLIFrameElement | null = null

/** Puts a frame with this page into `place`. It may have loaded already. */
export const placeFrame = (place: Element, page: string): HTMLIFrameElement => {
  const ready = readyFrame?.srcdoc === page ? readyFrame : null
  const frame = ready ?? createFrame(page)
  frame.className = 'body-frame'
  frame.hidden = false
  if (ready) {
    readyFrame = null
    // Moved in any other way it would load again.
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
  // Behind the body it is no part of the page's content.
  document.documentElement.append(frame)
}
