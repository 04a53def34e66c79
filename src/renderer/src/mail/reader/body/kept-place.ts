// A frame forgets how far it was scrolled while it is hidden, as the open message is in every other mode, and when its
// message is drawn anew: in another theme, with its pictures, or with a link to a quoted file.

import { useResizeObserver } from '@vueuse/core'
import type { Ref } from 'vue'
import { captureInFrame } from '#renderer/core/html/frame-listeners.ts'
import { isBeingParsed } from './frame-listeners.ts'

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
      const place = top
      if (place > 0) {
        scrollTo(place)
        const reached = readPlace()
        // The text may be too short for it until then. Whoever scrolls back meanwhile stays there.
        if (reached < place && isBeingParsed(shown))
          captureInFrame(shown, 'DOMContentLoaded', () => readPlace() >= reached && scrollTo(place))
      }
      captureInFrame(shown, 'scroll', notePlace)
    },
  }
}
