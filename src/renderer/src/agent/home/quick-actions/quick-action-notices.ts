import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'

/** Shows the outcome of an action even after its dialog has closed, but never to the next user. */
export const useQuickActionNotices = defineStore('quickActionNotices', () => {
  const { fence, showToast } = useUserScope()
  return { fence, showToast }
})
