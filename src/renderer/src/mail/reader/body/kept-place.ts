// A frame forgets how far it was scrolled while it is hidden, as the open message is in every other mode, and when its
// message is drawn anew: in another theme, with its pictures, or with a link to a quoted file.

import { useResizeObserver } from '@vueuse/core'
import type { Ref } from 'vue'
import { captureInFrame } from '#renderer/core/html/frame-listeners.ts'

/** For the frame of one message. */
export const useKeptPlace = (frame: Readonly<Ref<HTMLIFrameElement | null>>) => {
  let top = 0
  let isHidden = false
  const readPlace = (): number => frame.value?.contentWindow?.scrollY ?? 0
  const scrollTo = (place: number): void =>
    frame.value?.contentWindow?.scrollTo({ top: place, behavior: 'instant' })
  useResizeObserver(frame, ([entry]) => {
    const wasHidden = isHidden
    isHidden = entry?.contentRect.height === 0
    if (wasHidden && !isHidden) scrollTo(top)
  })

  const notePlace = (): void => {
    if (frame.value?.clientHeight) top = readPlace()
  }

  return {
    notePlace,

    /** Once for each document that the frame shows. */
    keepPlace(shown: Document): void {
      if (top > 0) scrollTo(top)
      // A frame that begins without a size is not reported before it gets one.
      isHidden = frame.value?.clientHeight === 0
      captureInFrame(shown, 'scroll', notePlace)
    },
  }
}
