// When an answer is rendered anew. Rendering takes longer than the next words need to arrive.

import { useTimeoutFn } from '@vueuse/core'
import { watch } from 'vue'

/** The shortest time between two renderings of an answer that still grows. */
export const STREAM_RENDER_INTERVAL_MS = 100

type Answer = Readonly<{ content: () => string; isStreaming: () => boolean }>

/** Renders now, then with each change: at most once an interval while the answer grows, and at once when it ends. */
export const useAnswerPacing = ({ content, isStreaming }: Answer, render: () => void): void => {
  let renderedAt = 0
  const msSinceRendering = (): number => performance.now() - renderedAt
  const renderNow = (): void => {
    trailing.stop()
    render()
    renderedAt = performance.now()
  }
  const trailing = useTimeoutFn(renderNow, () => STREAM_RENDER_INTERVAL_MS - msSinceRendering(), {
    immediate: false,
  })

  render()
  watch([content, isStreaming], ([text, streaming], [previousText]) => {
    if (!streaming) renderNow()
    else if (text === previousText || trailing.isPending.value) return
    else if (msSinceRendering() >= STREAM_RENDER_INTERVAL_MS) renderNow()
    else trailing.start()
  })
}
