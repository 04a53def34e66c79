// A frame forgets how far it was scrolled while it is hidden, as the open message is in every other mode, and when its
// message is drawn anew: in another theme, with its pictures, or with a link to a quoted file.

import { useResizeObserver } from '@vueuse/core'
import type { Ref } from 'vue'
import { getDocumentPart, getInlineStyle } from '#renderer/core/html/dom-access.ts'
import { captureInFrame } from '#renderer/core/html/frame-listeners.ts'

/** For the frame of one message. */
export const useKeptPlace = (frame: Readonly<Ref<HTMLIFrameElement | null>>) => {
  let top = 0
  /** How far a message could be scrolled that is too short until its pictures have come. */
  let reached: number | null = null
  let isHidden = false
  const readPlace = (): number => frame.value?.contentWindow?.scrollY ?? 0
  const restorePlace = (): void => {
    frame.value?.contentWindow?.scrollTo({ top, behavior: 'instant' })
    reached = readPlace() < top ? readPlace() : null
  }
  useResizeObserver(frame, ([entry]) => {
    const wasHidden = isHidden
    isHidden = entry?.contentRect.height === 0
    if (wasHidden && !isHidden) restorePlace()
  })

  const notePlace = (): void => {
    if (!frame.value?.clientHeight || readPlace() === reached) return
    top = readPlace()
    reached = null
  }

  return {
    notePlace,

    /** Once for each document that the frame shows. */
    keepPlace(shown: Document): void {
      const style = getInlineStyle(getDocumentPart(shown, 'documentElement'))
      restorePlace()
      // The browser would hold on to what is in view, which was further up before.
      if (reached !== null) style.setProperty('overflow-anchor', 'none')
      // Whoever scrolls meanwhile stays there.
      captureInFrame(shown, 'load', () => readPlace() === reached && restorePlace())
      // A frame that begins without a size is not reported before it gets one.
      isHidden = frame.value?.clientHeight === 0
      captureInFrame(shown, 'scroll', () => {
        const isByUser = readPlace() !== top && readPlace() !== reached
        if (isByUser) style.removeProperty('overflow-anchor')
        notePlace()
      })
    },
  }
}
