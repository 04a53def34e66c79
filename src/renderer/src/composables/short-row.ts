// Gives a row of buttons its short form, the class "is-compact", exactly while the full one does not fit.

import { nextTick, onBeforeUnmount, onMounted, type Ref, watch } from 'vue'
import { createTrackedResizeObserver } from '#renderer/core/perf/resize-observers.ts'

/** Watches a row. `readContents` reads whatever makes it longer or shorter, and `name` is for the log. */
export const useShortRow = (
  name: string,
  row: Readonly<Ref<HTMLElement | null>>,
  readContents: () => readonly unknown[],
): void => {
  let frame = 0
  /** Measures the full form each time, so that the row leaves its short one as soon as the full one fits. */
  const chooseForm = () => {
    const { classList } = row.value ?? {}
    classList?.remove('is-compact')
    classList?.toggle('is-compact', row.value !== null && row.value.scrollWidth > row.value.clientWidth + 1)
  }
  const requestForm = () => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(chooseForm)
  }
  const observer = createTrackedResizeObserver(name, requestForm)
  onMounted(() => {
    if (row.value) observer.observe(row.value, { box: 'border-box' })
    chooseForm()
  })
  onBeforeUnmount(() => {
    cancelAnimationFrame(frame)
    observer.disconnect()
  })
  watch(readContents, () => nextTick(requestForm))
}
