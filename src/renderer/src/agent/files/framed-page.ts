import { ref } from 'vue'
import { useNetworkStatus, whenServersAnswerAgain } from '#renderer/composables/network-status.ts'

/**
 * Tracks whether the page in a frame has loaded, and reloads it when the network is back. A frame also fires its load event
 * for a page that could not be fetched.
 */
export const useFramedPage = () => {
  const { connectivity } = useNetworkStatus()
  const isLoaded = ref(false)
  const attempt = ref(0)
  whenServersAnswerAgain(() => {
    if (!isLoaded.value) attempt.value++
  })
  return {
    isLoaded,
    /** Use this as the `key` of the frame. */
    attempt,
    onLoad(): void {
      isLoaded.value = connectivity.value !== 'disconnected'
    },
  }
}
