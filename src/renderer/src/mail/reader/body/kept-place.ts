// A frame that is hidden forgets how far it was scrolled, and the open message is hidden in every other mode.

import { useResizeObserver } from '@vueuse/core'
import type { Ref } from 'vue'
import { captureInFrame } from '#renderer/core/html/frame-listeners.ts'

/** Answers what to call once for each document that the frame shows. */
export const useKeptPlace = (frame: Readonly<Ref<HTMLIFrameElement | null>>) => {
  let top = 0
  let isHidden = false
  useResizeObserver(frame, ([entry]) => {
    const wasHidden = isHidden
    isHidden = entry?.contentRect.height === 0
    if (wasHidden && !isHidden) frame.value?.contentWindow?.scrollTo({ top, behavior: 'instant' })
  })

  return (shown: Document): void => {
    top = 0
    captureInFrame(shown, 'scroll', () => {
      if (frame.value?.clientHeight) top = frame.value.contentWindow?.scrollY ?? 0
    })
  }
}
