// What outlives the card of a draft: its last save, and who is told when that fails. It ends with the user.

import { defineStore } from 'pinia'
import { nextTick } from 'vue'
import { listenToMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { DraftCardInputs } from './card-context.ts'

export const useOpenDrafts = defineStore('agentOpenDrafts', () => {
  const { fence, showToast } = useUserScope()
  const cards = new Set<DraftCardInputs>()
  const lastSaves = new Set<Promise<unknown>>()
  // The main process ends the wait when it takes too long.
  listenToMain(main => main.app?.registerQuitDraftFlush(() => Promise.all(lastSaves)))

  return {
    fence,
    showToast,
    addCard: (card: DraftCardInputs): void => void cards.add(card),
    removeCard: (card: DraftCardInputs): void => void cards.delete(card),

    /** Whether the agent's newer text has taken the place of a card that goes just now. */
    async isReplaced({ projectId, path, content }: DraftCardInputs): Promise<boolean> {
      await nextTick()
      return [...cards].some(
        card =>
          Boolean(path) && card.projectId === projectId && card.path === path && card.content !== content,
      )
    },

    /** The application waits for it before it quits. */
    keepUntilSaved(save: Promise<unknown>): void {
      lastSaves.add(save)
      const forget = () => void lastSaves.delete(save)
      save.then(forget, forget)
    },
  }
})
