// Guards against double clicks. Many people double-click whatever they want to open, but the second click is not meant
// for what the first one has brought below the pointer: a dialog, or what lay behind it.

import { useEventListener } from '@vueuse/core'
import type { ShallowRef } from 'vue'

const DOUBLE_CLICK_MS = 500
/** How far the pointer may move between the two clicks. */
const REACH_PX = 5

/**
 * Ignores the second click on a dialog that opens on this layer. Call the returned function when the dialog closes: it
 * guards what lay behind.
 */
export const guardSecondClick = (scrim: HTMLElement): (() => void) => {
  const opening = new AbortController()
  let lastPress: PointerEvent | undefined
  const ignore = (click: MouseEvent): void => {
    if (click.detail > 1) {
      click.preventDefault()
      click.stopImmediatePropagation()
    } else if (click.type === 'mousedown') opening.abort()
  }
  const remember = (press: PointerEvent): void => {
    lastPress = press
  }
  for (const name of ['mousedown', 'click'] as const)
    scrim.addEventListener(name, ignore, { capture: true, signal: opening.signal })
  scrim.addEventListener('pointerdown', remember, { capture: true })
  return () => {
    opening.abort()
    scrim.removeEventListener('pointerdown', remember, { capture: true })
    if (lastPress) coverPlaceOf(lastPress)
  }
}

/**
 * Covers the place of a press until a second click would be over. Pointer events do not count clicks, so what lies
 * there must not get any.
 */
const coverPlaceOf = ({ timeStamp, clientX, clientY }: PointerEvent): void => {
  const leftMs = timeStamp + DOUBLE_CLICK_MS - performance.now()
  if (leftMs <= 0) return
  const cover = document.createElement('div')
  Object.assign(cover.style, {
    position: 'fixed',
    left: `${clientX - REACH_PX}px`,
    top: `${clientY - REACH_PX}px`,
    width: `${2 * REACH_PX}px`,
    height: `${2 * REACH_PX}px`,
    zIndex: 'var(--layer-tooltip)',
  })
  // The focus stays where the dialog has left it.
  cover.addEventListener('mousedown', press => press.preventDefault())
  document.body.append(cover)
  setTimeout(() => cover.remove(), leftMs)
}

/**
 * Whether this is the second click of a double click: for a button that acts only once, or whose place another one
 * takes after the first click.
 */
export const isSecondClick = ({ detail }: MouseEvent): boolean => detail > 1

const lineOf = ({ target }: MouseEvent): unknown => target instanceof Element && target.closest('li')

/**
 * Ignores a second click that would hit another item, for lists in which a clicked item goes and the next one takes its
 * place. An item is a line of the list, unless `subjectOf` says something else.
 */
export const useDoubleClickGuard = (
  place: Readonly<ShallowRef<HTMLElement | null>>,
  subjectOf: (click: MouseEvent) => unknown = lineOf,
): void => {
  let firstSubject: unknown
  const filter = (click: MouseEvent): void => {
    const subject = subjectOf(click)
    if (click.detail < 2) firstSubject = subject
    else if (subject !== firstSubject) {
      click.preventDefault()
      click.stopPropagation()
    }
  }
  useEventListener(place, 'click', filter, { capture: true })
}
