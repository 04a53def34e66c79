import { useIntervalFn } from '@vueuse/core'
import { type ComputedRef, computed, type Ref, shallowRef, watch } from 'vue'
import { easePercent } from '#renderer/composables/smooth-percent.ts'
import type { useEmailBrainStore } from './brain-store.ts'

type Rebuild = Pick<ReturnType<typeof useEmailBrainStore>, 'rebuilding' | 'rebuildPhase' | 'rebuildPercent'>

const PROGRESS_TICK_MS = 250
/** How far the progress goes while the server reports none. */
const CRAWL_CAP = 90

/** Returns the progress of a rebuild that the screen has seen begin; null for any other. */
export const useRebuildProgress = (
  rebuild: Rebuild,
): Readonly<{ percent: Readonly<Ref<number | null>>; wholePercent: ComputedRef<number | null> }> => {
  const percent = shallowRef<number | null>(null)
  const crawl = useIntervalFn(
    () => {
      percent.value = easePercent(percent.value ?? 0, Math.min(rebuild.rebuildPercent ?? CRAWL_CAP, 100))
    },
    PROGRESS_TICK_MS,
    { immediate: false },
  )
  watch(
    () => rebuild.rebuilding,
    isRunning => {
      if (isRunning) {
        percent.value = rebuild.rebuildPercent ?? 0
        crawl.resume()
      } else {
        crawl.pause()
        percent.value = rebuild.rebuildPhase === 'ready' ? 100 : null
      }
    },
  )
  return { percent, wholePercent: computed(() => percent.value && Math.round(percent.value)) }
}
