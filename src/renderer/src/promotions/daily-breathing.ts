// Lets a button breathe for a moment, the first time that the user sees it on a day.

import { usePreferredReducedMotion } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { readToday } from './campaign-days.ts'
import { readStored, storageKey, writeStored } from './campaign-storage.ts'

type Options = Readonly<{
  isWanted: () => boolean
  userId: () => string | null
  /** Called when the animation really starts, once at most. */
  onStart: () => void
}>

/** The name with which the button's animation begins in its style. */
const ANIMATION = 'promo-cta-breathe'

export const useDailyBreathing = ({ isWanted, userId, onStart }: Options) => {
  const motion = usePreferredReducedMotion()
  const hasEnded = ref(false)
  let hasStarted = false

  const key = computed(() => {
    const id = userId()
    return id && storageKey('breatheDay', id)
  })
  const isFirstToday = computed(() => key.value !== null && readStored(key.value) !== readToday())
  const isBreathing = computed(() => isWanted() && isFirstToday.value && !hasEnded.value)
  watch(
    isBreathing,
    isOn => {
      if (!isOn || hasStarted || !key.value || motion.value === 'reduce') return
      hasStarted = true
      writeStored(key.value, readToday())
      onStart()
    },
    { immediate: true },
  )

  return {
    isBreathing,
    /** Handles the end of an animation of the button, also of one that was broken off. */
    endBreathing({ animationName }: AnimationEvent): void {
      if (animationName.startsWith(ANIMATION)) hasEnded.value = true
    },
  }
}
