// A number on the screen that counts up to its new value.

import { usePreferredReducedMotion, useRafFn } from '@vueuse/core'
import { type MaybeRefOrGetter, type Ref, readonly, ref, toValue, watch } from 'vue'

type Options = Readonly<{
  /** The duration of the animation in milliseconds. */
  duration?: number
  /** Whether the first number counts up from zero. Called once, when there is one. */
  shouldAnimateFirstReveal?: () => boolean
}>

export const useAnimatedNumber = (
  target: MaybeRefOrGetter<number>,
  { duration = 1250, shouldAnimateFirstReveal = () => true }: Options = {},
): Readonly<Ref<number>> => {
  const shown = ref(0)
  const motion = usePreferredReducedMotion()
  let isRevealed = false
  let run = { from: 0, to: 0, startedAt: 0 }

  const { pause, resume } = useRafFn(
    () => {
      const { from, to, startedAt } = run
      const progress = Math.min(1, (performance.now() - startedAt) / duration)
      shown.value = Math.round(from + (to - from) * (1 - (1 - progress) ** 3))
      if (progress === 1) pause()
    },
    { immediate: false },
  )
  const jumpTo = (value: number): void => {
    pause()
    shown.value = value
  }

  watch(
    () => toValue(target),
    to => {
      if (to <= 0) {
        isRevealed = false
        return jumpTo(0)
      }
      const isFirst = !isRevealed
      isRevealed = true
      // A user who prefers reduced motion does not use up the one animation of the day.
      if (motion.value === 'reduce' || (isFirst && !shouldAnimateFirstReveal())) return jumpTo(to)
      run = { from: shown.value, to, startedAt: performance.now() }
      resume()
    },
    { immediate: true },
  )
  return readonly(shown)
}
