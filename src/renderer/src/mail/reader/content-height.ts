import { onScopeDispose, type Ref, ref, watch } from 'vue'
import { createTrackedResizeObserver } from '#renderer/core/perf/resize-observers.ts'
import { findBodyRoot } from './body/frame-listeners.ts'

/** The height in pixels at which a frame does not scroll. Updated when pictures load or the text wraps differently. */
export const useContentHeight = (
  frameWindow: Readonly<Ref<Window | null>>,
): Readonly<Ref<number | undefined>> => {
  const heightPx = ref<number>()
  const findRoot = () => frameWindow.value && findBodyRoot(frameWindow.value.document)?.parentElement

  const measure = (): void => {
    const root = findRoot()
    // A pane that is not visible has no layout.
    if (!frameWindow.value || !root?.clientWidth) return
    const scrollbarPx = frameWindow.value.innerHeight - root.clientHeight
    // Positioned elements of a mail do not count in the root's own height.
    const overflowPx = root.scrollHeight > root.clientHeight ? root.scrollHeight : 0
    heightPx.value = Math.ceil(Math.max(root.getBoundingClientRect().height, overflowPx) + scrollbarPx)
  }

  let pendingFrame = 0
  const scheduleMeasure = (): void => {
    cancelAnimationFrame(pendingFrame)
    pendingFrame = requestAnimationFrame(measure)
  }
  watch(frameWindow, (view, _, onCleanup) => {
    const root = findRoot()
    if (!view || !root) return
    const observer = createTrackedResizeObserver('MailDetailPanel:body', scheduleMeasure, view)
    observer.observe(root)
    onCleanup(() => observer.disconnect())
    measure()
  })
  onScopeDispose(() => cancelAnimationFrame(pendingFrame))
  return heightPx
}
