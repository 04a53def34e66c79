import { ref } from 'vue'
import { useNetworkStatus, whenServersAnswerAgain } from '#renderer/composables/network-status.ts'

/** A frame reports also a page that has not come as loaded. One from a time without a network comes later. */
export const useFramedPage = () => {
  const { connectivity } = useNetworkStatus()
  const isLoaded = ref(false)
  const attempt = ref(0)
  whenServersAnswerAgain(() => {
    if (!isLoaded.value) attempt.value++
  })
  return {
    isLoaded,
    /** The `key` of the frame. */
    attempt,
    onLoad(): void {
      isLoaded.value = connectivity.value !== 'disconnected'
    },
  }
}
