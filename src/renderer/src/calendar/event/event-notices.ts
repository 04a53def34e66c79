import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'

/** Tells how a change of an event has ended, also when its details are closed by then, but never to the next user. */
export const useEventNotices = defineStore('eventNotices', () => {
  const { fence, showToast } = useUserScope()
  return { fence, showToast }
})
