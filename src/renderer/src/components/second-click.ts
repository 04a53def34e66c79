// Many people double-click whatever they want to open. The second click is not meant for what the first one has brought below
// the pointer: a dialog, or what lay behind it.

import { useEventListener } from '@vueuse/core'
import type { ShallowRef } from 'vue'

const DOUBLE_CLICK_MS = 500
/** So far the pointer may move between the two. */
const REACH_PX = 5

/** For a dialog that opens on this layer. What it answers is for its end. */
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

/** Pointer events do not count clicks, so what lies there must not get any. */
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

/** For a button that acts once at a double click, or whose place another one takes after the first click. */
export const isSecondClick = ({ detail }: MouseEvent): boolean => detail > 1

const lineOf = ({ target }: MouseEvent): unknown => target instanceof Element && target.closest('li')

/**
 * For what is dealt with by a click and then leaves its place to the next: whoever double-clicks one must not deal with
 * two. Each click is about its line, unless `subjectOf` says something else.
 */
export const useOneSubjectPerDoubleClick = (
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
