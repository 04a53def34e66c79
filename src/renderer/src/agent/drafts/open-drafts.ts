// What outlives the card of a draft: its last save, and who is told when that fails. It ends with the user.

import { defineStore } from 'pinia'
import { listenToMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'

export const useOpenDrafts = defineStore('agentOpenDrafts', () => {
  const { fence, showToast } = useUserScope()
  const lastSaves = new Set<Promise<unknown>>()
  // The main process ends the wait when it takes too long.
  listenToMain(main => main.app?.registerQuitDraftFlush(() => Promise.all(lastSaves)))

  return {
    fence,
    showToast,
    /** The application waits for it before it quits. */
    keepUntilSaved(save: Promise<unknown>): void {
      lastSaves.add(save)
      const forget = () => void lastSaves.delete(save)
      save.then(forget, forget)
    },
  }
})
