// The one model of mail in a window. `state.ts` says what it holds, and each of the other files adds its actions.

import { defineStore, storeToRefs } from 'pinia'
import { toRefs } from 'vue'
import { joinActions } from '#renderer/core/join-actions.ts'
import { changeErrors } from './change-errors.ts'
import { createEmailContext } from './context.ts'

export const useEmailStore = defineStore('email', () => {
  const store = createEmailContext()
  const actions = joinActions(store, [
    // A file that watches or reads while it is set up stands behind those whose actions it calls then.
    changeErrors,
  ])

  const { accounts, accountsInitialized, accountsServerConfirmed } = storeToRefs(store.roster)
  const { activeAccount, isScheduledView, isSnoozedView, patchEmailRow } = store
  return {
    ...toRefs(store.state),
    accounts,
    accountsInitialized,
    accountsServerConfirmed,
    activeAccount,
    isScheduledView,
    isSnoozedView,
    patchEmailRow,
    ...actions,
  }
})
