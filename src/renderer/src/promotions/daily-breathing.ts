// A button that breathes for a moment, and only the first time that the user meets it on a day.

import { usePreferredReducedMotion } from '@vueuse/core'
import { computed, ref, watch } from 'vue'
import { readToday } from './campaign-days.ts'
import { readStored, storageKey, writeStored } from './campaign-storage.ts'

type Options = Readonly<{
  isWanted: () => boolean
  userId: () => string | null
  /** It really moves. Called once at most. */
  onStart: () => void
}>

/** The style of the button carries the animation, whose name begins like this. */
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
    /** For the end of an animation of the button, also of one that was broken off. */
    endBreathing({ animationName }: AnimationEvent): void {
      if (animationName.startsWith(ANIMATION)) hasEnded.value = true
    },
  }
}
