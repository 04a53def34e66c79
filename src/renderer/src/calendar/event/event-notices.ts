import { whenever } from '@vueuse/core'
import { defineStore } from 'pinia'
import { useAppToast, withdrawFailure } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'

/** Tells how a change of an event has ended, also when its details are closed by then, but never to the next user. */
export const useEventNotices = defineStore('eventNotices', () => {
  const user = useUserScope()
  const { fence, fenceLatest, showToast, prepareFailure } = user
  const { toasts } = useAppToast()

  /**
   * The server can have got a change although its answer was lost. Then the notice goes once `isShown` finds the change in
   * the calendar.
   */
  const prepareChangeFailure = (
    attempt: string,
    isShown: () => boolean,
  ): ReturnType<typeof prepareFailure> => {
    const tellFailure = prepareFailure(attempt)
    const wasShown = isShown()
    return (logKey, text) => {
      tellFailure(logKey, text)
      const isOver = () => !toasts.value.some(toast => toast.attempt === attempt) || (!wasShown && isShown())
      whenever(isOver, () => withdrawFailure(attempt), { immediate: true, once: true, flush: 'sync' })
    }
  }

  return {
    fence,
    fenceLatest,
    showToast,
    prepareFailure,
    prepareChangeFailure,
  }
})
