/** Pauses three times as long as a write has taken, so that the keys of a user who goes on typing come first. */
const REST_PER_WRITE = 3

/**
 * Runs `write` once a frame at most, however often it is asked to: each write of a growing text costs a layout of the
 * page. The longer it takes to write and draw, the longer the next one waits. A window that nobody sees has no frames,
 * so code that reads the page calls `flush` first.
 */
export const createFrameWriter = (write: () => void, now = () => performance.now()) => {
  let isAsked = false
  let isResting = false
  let frame = 0
  const cancel = (): void => {
    isAsked = false
    cancelAnimationFrame(frame)
  }
  const flush = (): void => {
    if (!isAsked) return
    cancel()
    write()
  }
  const askForFrame = (): void => {
    // Requests no frame without something to write, because each frame makes the browser check the whole page.
    if (!isAsked || isResting) return
    frame = requestAnimationFrame(() => {
      isResting = true
      const start = now()
      // The browser draws the frame before it runs a timer.
      setTimeout(() => setTimeout(endRest, REST_PER_WRITE * (now() - start)))
      flush()
    })
  }
  const endRest = (): void => {
    isResting = false
    askForFrame()
  }
  return {
    request(): void {
      if (isAsked) return
      isAsked = true
      askForFrame()
    },
    /** Writes now what waits for the next frame. */
    flush,
    /** Forgets what waits for the next frame. */
    cancel,
  }
}
