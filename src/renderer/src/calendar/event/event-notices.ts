import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'

/**
 * Shows how a change of an event has ended, even if its details have been closed meanwhile, but never to the next
 * user.
 */
export const useEventNotices = defineStore('eventNotices', () => {
  const user = useUserScope()
  const { fence, fenceLatest, showToast, prepareFailure } = user

  return {
    fence,
    fenceLatest,
    showToast,
    prepareFailure,
  }
})
