import { useThrottleFn } from '@vueuse/core'
import { computed, shallowRef, watch } from 'vue'
import type { useConversation } from '../session/use-conversation.ts'

const REDRAW_MS = 40

/**
 * The messages as the view draws them. After a pause of the network a hundred words can arrive at once, and each would draw
 * the conversation anew. Whatever is more than a growing message shows at once.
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
  // Synchronous: what the view does next already finds the new message.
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
