import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'

/** Tells how an action has ended, also when its dialog is gone by then, but never to the next user. */
export const useQuickActionNotices = defineStore('quickActionNotices', () => {
  const { fence, showToast } = useUserScope()
  return { fence, showToast }
})
