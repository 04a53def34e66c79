// Limits how often a growing answer is rendered, because rendering takes longer than the next words need to arrive.

import { useTimeoutFn } from '@vueuse/core'
import { watch } from 'vue'

/** The minimum time between two renderings. */
export const STREAM_RENDER_INTERVAL_MS = 100
/**
 * A very long table or code block is laid out completely each time. The pause is this many times as long, so that the user
 * can type.
 */
const PAUSE_PER_WORK = 3

type Answer = Readonly<{ content: () => string; isStreaming: () => boolean }>

/**
 * Renders now and after every change: with a pause while the answer is growing, and at once when it ends. `render` resolves
 * when the text is on the page.
 */
export const useAnswerPacing = (
  { content, isStreaming }: Answer,
  render: () => void | Promise<void>,
): void => {
  let nextAt = 0
  const renderNow = async (): Promise<void> => {
    trailing.stop()
    const startedAt = performance.now()
    nextAt = startedAt + STREAM_RENDER_INTERVAL_MS
    await render()
    const renderedAt = performance.now()
    nextAt = renderedAt + Math.max(STREAM_RENDER_INTERVAL_MS, PAUSE_PER_WORK * (renderedAt - startedAt))
  }
  const trailing = useTimeoutFn(renderNow, () => nextAt - performance.now(), { immediate: false })

  void render()
  watch([content, isStreaming], ([text, streaming], [previousText]) => {
    if (!streaming) void renderNow()
    else if (text === previousText || trailing.isPending.value) return
    else if (performance.now() >= nextAt) void renderNow()
    else trailing.start()
  })
}
