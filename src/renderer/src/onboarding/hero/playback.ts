// Runs the animation by the frames of the display, and only while somebody can see it move.

import { useDocumentVisibility, usePreferredReducedMotion, useRafFn } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { jumpValueFor, LOOP_SECONDS, resolveFrame } from './timeline.ts'

/**
 * The longest step in one frame. After a stall the animation goes on from where it was, instead of leaving out whole
 * scenes.
 */
const MAX_STEP_SECONDS = 0.1

export const useHeroPlayback = () => {
  const value = ref(0)
  const preference = usePreferredReducedMotion()
  const visibility = useDocumentVisibility()
  const reduceMotion = computed(() => preference.value === 'reduce')

  const { pause, resume } = useRafFn(
    ({ delta }) => {
      const seconds = Math.min(delta / 1000, MAX_STEP_SECONDS)
      value.value = (value.value + seconds / LOOP_SECONDS) % 1
    },
    { immediate: false },
  )

  const showScene = (index: number): void => {
    value.value = jumpValueFor(index, reduceMotion.value)
  }
  watch(reduceMotion, isReduced => isReduced && showScene(0), { immediate: true })
  watch(
    () => reduceMotion.value || visibility.value === 'hidden',
    isStill => (isStill ? pause() : resume()),
    { immediate: true },
  )

  return { frame: computed(() => resolveFrame(value.value)), showScene }
}
