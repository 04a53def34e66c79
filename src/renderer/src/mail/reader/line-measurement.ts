import { onScopeDispose, type Ref, watch } from 'vue'
import { createTrackedResizeObserver } from '#renderer/core/perf/resize-observers.ts'

type Measured = Readonly<Ref<HTMLElement | null>>

/**
 * Runs `measure` in the next animation frame when one of the elements changes its size, or the returned function is
 * called. A burst of changes measures once.
 */
export const useLineMeasurement = (name: string, elements: Measured[], measure: () => void): (() => void) => {
  let pendingFrame = 0
  const schedule = (): void => {
    cancelAnimationFrame(pendingFrame)
    pendingFrame = requestAnimationFrame(measure)
  }
  const observer = createTrackedResizeObserver(name, schedule)
  watch(
    elements,
    shown => {
      observer.disconnect()
      for (const element of shown) if (element) observer.observe(element)
      schedule()
    },
    { flush: 'post' },
  )
  onScopeDispose(() => {
    observer.disconnect()
    cancelAnimationFrame(pendingFrame)
  })
  return schedule
}

export const widthOf = (element: Element | null | undefined): number =>
  element?.getBoundingClientRect().width ?? 0
