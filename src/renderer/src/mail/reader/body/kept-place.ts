// A frame forgets how far it was scrolled while it is hidden, as the open message is in every other mode, and when its
// message is drawn anew: in another theme, with its pictures, or with a link to a quoted file.

import { useResizeObserver } from '@vueuse/core'
import type { Ref } from 'vue'
import { getDocumentPart, getInlineStyle, selectAll } from '#renderer/core/html/dom-access.ts'
import { captureInFrame } from '#renderer/core/html/frame-listeners.ts'

/** For the frame of one message. */
export const useKeptPlace = (frame: Readonly<Ref<HTMLIFrameElement | null>>) => {
  let top = 0
  /** How far a message could be scrolled that is too short until its pictures have come. */
  let reached: number | null = null
  /** How many pictures have a placeholder, which is mostly smaller. */
  let missingPictures = 0
  let hasPictures = false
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
      const root = getDocumentPart(shown, 'documentElement')
      const style = getInlineStyle(root)
      const [missingBefore, hadPictures] = [missingPictures, hasPictures]
      missingPictures = selectAll(root, '.blocked-img').length
      hasPictures = selectAll(root, 'img[src]').length > 0
      restorePlace()
      // What was in view is further down once new pictures have come, and the browser holds on to it. Where others have to
      // come again, the message can be too short to show it yet.
      if (missingPictures < missingBefore && !hadPictures) {
        reached = null
        notePlace()
      }
      // Of the same pictures as before, it would hold on to what was further up then.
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
