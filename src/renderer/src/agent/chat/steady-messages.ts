import { useThrottleFn } from '@vueuse/core'
import { computed, shallowRef, watch } from 'vue'
import type { useConversation } from '../session/use-conversation.ts'

const REDRAW_MS = 40

/**
 * Limits how often the view redraws a growing message: after a network pause, a hundred words can arrive at once. Any other
 * change shows immediately.
 */
export const useSteadyMessages = ({
  messages,
  busy,
}: Pick<ReturnType<typeof useConversation>, 'messages' | 'busy'>) => {
  const shown = shallowRef(messages.value)
  const show = (): void => {
    shown.value = messages.value
  }
  const showSoon = useThrottleFn(show, REDRAW_MS, true)
  // Synchronous, so that the next step of the view already finds the new message.
  watch(
    [messages, busy],
    () => {
      if (busy.value && messages.value.length === shown.value.length) void showSoon()
      else show()
    },
    { flush: 'sync' },
  )
  return computed(() => shown.value)
}
