/**
 * Runs `write` once a frame at most, however often it is asked to: each write of a growing text costs a layout of the
 * page. A window that nobody sees has no frames, so whoever reads the page calls `flush` first.
 */
export const createFrameWriter = (write: () => void) => {
  let frame: number | undefined
  const forget = (): boolean => {
    const isWaiting = frame !== undefined
    if (frame !== undefined) cancelAnimationFrame(frame)
    frame = undefined
    return isWaiting
  }
  const flush = (): void => {
    if (forget()) write()
  }
  return {
    request(): void {
      frame ??= requestAnimationFrame(flush)
    },
    /** Writes now what waits for the next frame. */
    flush,
    /** Never writes it. */
    cancel: () => void forget(),
  }
}
