import { clamp } from '@vueuse/core'
import { computed, ref, watch } from 'vue'

type Followed = Readonly<{
  deck: () => string
  count: () => number
  /** The slide that the agent is working on. It may not exist yet. */
  agentIndex: () => number | null
}>

/**
 * The index of the slide on screen. It follows the agent until the user chooses a slide, and continues with the agent's next
 * one.
 */
export const useFollowedSlide = ({ deck, count, agentIndex }: Followed) => {
  const active = ref(0)
  const wanted = ref<number | null>(null)

  watch(deck, () => {
    active.value = 0
    wanted.value = null
  })
  watch(
    agentIndex,
    index => {
      if (index !== null) wanted.value = index
    },
    { immediate: true },
  )
  watch(
    [wanted, count],
    () => {
      active.value = clamp(wanted.value ?? active.value, 0, Math.max(0, count() - 1))
    },
    { immediate: true },
  )

  return computed({
    get: () => active.value,
    set(index) {
      active.value = index
      wanted.value = null
    },
  })
}
