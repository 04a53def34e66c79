// Remembers the scheduled messages that were cancelled and are back in Drafts. The agent's files go on saying when
// they leave.

import { defineStore } from 'pinia'
import { shallowRef, watch } from 'vue'
import { stringsIn } from '#shared/read-fields.ts'
import { useAccountsStore } from './store/accounts.ts'
import { readStoredChoice, storeChoice } from './store/email/accounts/stored-choices.ts'

const MOST_KEPT = 200

export const useReturnedSends = defineStore('returnedSends', () => {
  const accounts = useAccountsStore()
  /** The ids of the cancelled scheduled sends. */
  const ids = shallowRef<readonly string[]>([])
  watch(
    () => accounts.userId,
    userId => {
      ids.value = stringsIn(readStoredChoice('returnedSends', userId))
    },
    { immediate: true, flush: 'sync' },
  )
  return {
    ids,
    add(scheduledActionId: string): void {
      ids.value = [...ids.value, scheduledActionId].slice(-MOST_KEPT)
      storeChoice('returnedSends', accounts.userId, ids.value)
    },
  }
})
