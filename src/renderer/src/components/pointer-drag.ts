// Dragging with the mouse or a pen, such as the handle between two columns. A drag always ends, whatever happens to the
// pointer: it may be released over another window, or its handle may go away. Escape breaks it off.

import { endWithEscape } from '#renderer/core/anchored-overlays.ts'

let endRunningDrag: (() => void) | undefined

/**
 * Starts a drag at the handle's `pointerdown`, and returns whether it has begun. `onEnd` then runs once, and gets the
 * release unless the drag was broken off. One drag runs at a time: a new one ends the one before.
 */
export const startCapturedPointerDrag = (
  press: PointerEvent,
  onMove: (event: MouseEvent) => void,
  onEnd: (release?: PointerEvent) => void,
  cursor = 'col-resize',
): boolean => {
  const { currentTarget: handle, pointerId } = press
  if (press.button !== 0 || !(handle instanceof Element)) return false
  press.preventDefault()
  endRunningDrag?.()

  const { style } = document.body
  const styleBefore = { cursor: style.cursor, userSelect: style.userSelect }
  const listening = new AbortController()
  const end = (release?: PointerEvent) => {
    if (listening.signal.aborted) return
    listening.abort()
    forgetEscape()
    if (handle.hasPointerCapture(pointerId)) handle.releasePointerCapture(pointerId)
    Object.assign(style, styleBefore)
    if (endRunningDrag === end) endRunningDrag = undefined
    onEnd(release)
  }
  const breakOff = () => {
    end()
    // The button is still down.
    window.addEventListener('pointerup', ignoreTrailingClicks, { capture: true, once: true })
  }
  const forgetEscape = endWithEscape(breakOff)
  const isOfOtherPointer = (event: Event) => event instanceof PointerEvent && event.pointerId !== pointerId
  const move = (event: MouseEvent) => {
    if (isOfOtherPointer(event)) return
    const isHeld = (event.buttons & 1) === 1
    if (isHeld && handle.isConnected) onMove(event)
    else end()
  }
  const release = (event: Event) => {
    if (isOfOtherPointer(event)) return
    end(event instanceof PointerEvent && event.type === 'pointerup' ? event : undefined)
  }

  const { signal } = listening
  // The window gets all these events first, also those that the browser sends to the page when the handle is gone.
  for (const name of ['pointermove', 'mousemove'] as const)
    window.addEventListener(name, move, { capture: true, signal })
  for (const name of ['pointerup', 'pointercancel', 'lostpointercapture', 'mouseup'])
    window.addEventListener(name, release, { capture: true, signal })
  window.addEventListener('blur', () => end(), { signal })
  Object.assign(style, { cursor, userSelect: 'none' })
  endRunningDrag = end

  try {
    handle.setPointerCapture(pointerId)
    return true
  } catch {
    // The pointer has gone already.
    end()
    return false
  }
}

/** Ignores the click that the browser reports at the end of a drag, within the same task. */
export const ignoreTrailingClicks = (): void => {
  const listening = new AbortController()
  const ignore = (click: Event): void => {
    click.preventDefault()
    click.stopImmediatePropagation()
  }
  for (const name of ['click', 'dblclick'])
    window.addEventListener(name, ignore, { capture: true, signal: listening.signal })
  setTimeout(() => listening.abort())
}
