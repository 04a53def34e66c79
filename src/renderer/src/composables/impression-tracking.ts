// Tells when the user has really seen a part of a screen: enough of it is in view, in a window that shows.

import { useEventListener } from '@vueuse/core'
import { type MaybeRefOrGetter, toValue, watch } from 'vue'

type Impression = Readonly<{
  target: MaybeRefOrGetter<Element | null | undefined>
  key: MaybeRefOrGetter<string>
  /** Called once for each key in the life of the window, whichever component tracks it. */
  onView: () => void
  /** The share that counts as viewed. */
  threshold?: number
}>

const DEFAULT_THRESHOLD = 0.5
const STEPS = [0, 0.25, 0.5, 0.75, 1]

const viewedKeys = new Set<string>()

export const useImpressionTracking = ({
  target,
  key,
  onView,
  threshold = DEFAULT_THRESHOLD,
}: Impression): void => {
  let exposure = 0

  const report = (): void => {
    if (exposure < threshold || document.visibilityState !== 'visible') return
    const currentKey = toValue(key)
    if (viewedKeys.has(currentKey)) return
    viewedKeys.add(currentKey)
    onView()
  }

  /** Starts to observe an element. Returns how to stop. */
  const observe = (element: Element): (() => void) => {
    let extraStep: number | undefined
    const onChange = (entries: readonly IntersectionObserverEntry[]): void => {
      const latest = entries.at(-1)
      if (!latest) return
      exposure = exposureOf(latest)
      report()
      const crossing = crossingRatio(latest, threshold)
      if (crossing === undefined || crossing === extraStep) return
      extraStep = crossing
      observer.disconnect()
      observer = start([crossing])
    }
    const start = (extraSteps: readonly number[]): IntersectionObserver => {
      const steps = new Set([...STEPS, threshold, ...extraSteps])
      const started = new IntersectionObserver(onChange, { threshold: [...steps].sort((a, b) => a - b) })
      started.observe(element)
      return started
    }
    let observer = start([])
    return () => observer.disconnect()
  }

  watch(
    () => toValue(target),
    (element, _previous, onCleanup) => {
      exposure = 0
      if (element) onCleanup(observe(element))
    },
    { immediate: true, flush: 'post' },
  )
  watch(() => toValue(key), report, { flush: 'post' })
  useEventListener(document, 'visibilitychange', report)
}

const areaOf = (box: DOMRectReadOnly | null): number => (box ? box.width * box.height : 0)

const isLargerThanRoot = ({ boundingClientRect, rootBounds }: IntersectionObserverEntry): boolean =>
  areaOf(rootBounds) > 0 && areaOf(boundingClientRect) > areaOf(rootBounds)

/**
 * Returns the share of the element that is in view. For an element larger than the window it is the share of the window
 * that it covers.
 */
const exposureOf = (entry: IntersectionObserverEntry): number =>
  isLargerThanRoot(entry)
    ? areaOf(entry.intersectionRect) / areaOf(entry.rootBounds)
    : entry.intersectionRatio

/**
 * Returns the ratio at which a large element reaches the threshold. The browser reports only the ratios that it was
 * asked for.
 */
const crossingRatio = (entry: IntersectionObserverEntry, threshold: number): number | undefined => {
  if (!isLargerThanRoot(entry)) return
  const ratio = (threshold * areaOf(entry.rootBounds)) / areaOf(entry.boundingClientRect)
  return ratio > 0 && ratio < 1 ? ratio : undefined
}
