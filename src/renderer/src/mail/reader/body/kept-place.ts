// Keeps the scroll position of the open message. The frame loses it while it is hidden, as in every other mode, and
// when its message is drawn again: in another theme, with its pictures, or with a link to a quoted file.

import { useResizeObserver } from '@vueuse/core'
import type { Ref } from 'vue'
import {
  getDocumentPart,
  getInlineStyle,
  getParentElement,
  isElement,
  listNodes,
  matchesSelector,
} from '#renderer/core/html/dom-access.ts'
import { captureInFrame } from '#renderer/core/html/frame-listeners.ts'
import { createTrackedResizeObserver } from '#renderer/core/perf/resize-observers.ts'

const PLACEHOLDER = '.blocked-img'

/** Keeps the position in the frame of one message. */
export const useKeptPlace = (frame: Readonly<Ref<HTMLIFrameElement | null>>) => {
  let top = 0
  /** How far the message could be scrolled so far. It is too short until its pictures have loaded. */
  let reached: number | null = null
  /** The part that was in view in the previous document. */
  let readPart: ReadPart | null = null
  /** The same part in this document. It has to stay at `top` in the frame while the pictures above it load. */
  let followed: Readonly<{ node: Node; top: number }> | null = null
  let isHidden = false
  const readPlace = (): number => frame.value?.contentWindow?.scrollY ?? 0
  const restorePlace = (): void => {
    if (followed) top = readPlace() + measure(followed.node).top - followed.top
    frame.value?.contentWindow?.scrollTo({ top, behavior: 'instant' })
    const place = readPlace()
    // The browser rounds to the pixels of the screen.
    const isThere = Math.abs(place - top) < 1
    if (isThere) top = place
    reached = isThere ? null : place
  }
  useResizeObserver(frame, ([entry]) => {
    const wasHidden = isHidden
    isHidden = entry?.contentRect.height === 0
    if (!isHidden && (wasHidden || followed)) restorePlace()
  })

  const rememberPlace = (): void => {
    if (!frame.value?.clientHeight || readPlace() === reached) return
    top = readPlace()
    reached = null
  }

  return {
    /** Call it before another document replaces the shown one. */
    leaveDocument(): void {
      rememberPlace()
      // Until the pictures have loaded, another part may be in view.
      if (followed || reached !== null) return
      const { contentDocument: shown = null, clientHeight: height = 0 } = frame.value ?? {}
      readPart = shown && height > 0 && top > 0 ? findReadPart(shown, height) : null
    },

    /** Call it once for each document that the frame shows. */
    keepPlace(shown: Document): void {
      const root = getDocumentPart(shown, 'documentElement')
      const style = getInlineStyle(root)
      const parts = readPart ? listParts(shown) : []
      const node = parts.length === readPart?.count && parts[readPart.index]
      followed = readPart && node ? { node, top: readPart.top } : null
      restorePlace()
      // Otherwise the browser would keep the part in place that is in view before the pictures have loaded.
      if (followed || reached !== null) style.setProperty('overflow-anchor', 'none')
      // A user who has scrolled meanwhile stays there.
      const restoreUnlessScrolled = (): void => {
        if (readPlace() === reached || (followed && readPlace() === top)) restorePlace()
      }
      for (const type of ['load', 'error']) captureInFrame(shown, type, restoreUnlessScrolled)
      // Also observe the size, as a picture takes up its room before it has loaded. The observer ends with the
      // document.
      const view = Reflect.get(Document.prototype, 'defaultView', shown) ?? undefined
      const observer = createTrackedResizeObserver('MailDetailPanel:place', restoreUnlessScrolled, view)
      observer.observe(getDocumentPart(shown, 'body'))
      // The observer does not report a frame that begins without a size.
      isHidden = frame.value?.clientHeight === 0
      captureInFrame(shown, 'scroll', () => {
        const isByUser = readPlace() !== top && readPlace() !== reached
        if (isByUser) {
          followed = null
          style.removeProperty('overflow-anchor')
        }
        rememberPlace()
      })
    },
  }
}

/** A text or picture: its index in `listParts`, their `count`, and its distance from the frame's upper edge. */
type ReadPart = Readonly<{ index: number; count: number; top: number }>

const measure = (node: Node): DOMRect => {
  const range = new Range()
  range.selectNode(node)
  return range.getBoundingClientRect()
}

/** Lists the texts and pictures. Their number is the same with and without web pictures, and in each theme. */
const listParts = (shown: Document): readonly Node[] =>
  listNodes(getDocumentPart(shown, 'body'), NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT).filter(node => {
    if (isElement(node)) return matchesSelector(node, `img, ${PLACEHOLDER}`)
    const parent = getParentElement(node)
    return (
      (node as Text).data.trim() !== '' &&
      parent !== null &&
      !matchesSelector(parent, `style, ${PLACEHOLDER}`)
    )
  })

/** Finds the first part that is mostly in view, or a long text that fills the view. */
const findReadPart = (shown: Document, height: number): ReadPart | null => {
  const places = listParts(shown).map((node, index, { length: count }) => {
    const { top, bottom } = measure(node)
    return { index, count, top, bottom }
  })
  const inView = places.filter(({ top, bottom }) => bottom > 0 && top < height)
  return inView.find(({ top, bottom }) => top + bottom >= 0) ?? inView[0] ?? null
}
