/** The keys of whoever goes on typing come first. */
const REST_PER_WRITE = 3

/**
 * Runs `write` once a frame at most, however often it is asked to: each write of a growing text costs a layout of the
 * page. The longer a write takes, the longer the next one waits. A window that nobody sees has no frames, so whoever
 * reads the page calls `flush` first.
 */
export const createFrameWriter = (write: () => void, now = () => performance.now()) => {
  let frame: number | undefined
  let rest: ReturnType<typeof setTimeout> | undefined
  let restsUntil = 0
  const forget = (): boolean => {
    const isWaiting = frame !== undefined || rest !== undefined
    if (frame !== undefined) cancelAnimationFrame(frame)
    clearTimeout(rest)
    frame = rest = undefined
    return isWaiting
  }
  const flush = (): void => {
    if (!forget()) return
    const start = now()
    write()
    restsUntil = now() + REST_PER_WRITE * (now() - start)
  }
  const request = (): void => {
    if (frame !== undefined || rest !== undefined) return
    const restMs = restsUntil - now()
    // Frames that only wait would cost the browser a look at the whole page each.
    if (restMs <= 0) frame = requestAnimationFrame(flush)
    else
      rest = setTimeout(() => {
        rest = undefined
        request()
      }, restMs)
  }
  return {
    request,
    /** Writes now what waits for the next frame. */
    flush,
    /** Never writes it. */
    cancel: () => void forget(),
  }
}
