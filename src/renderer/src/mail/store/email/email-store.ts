// The store for all mail in a window. `state.ts` defines its state, and each of the other files adds actions.

import { defineStore, storeToRefs } from 'pinia'
import { toRefs } from 'vue'
import { joinActions } from '#renderer/core/join-actions.ts'
import { registerPerfGauges } from '#renderer/core/perf/long-frames.ts'
import { accountNotices } from './accounts/account-notices.ts'
import { accountScope } from './accounts/account-scope.ts'
import { categories } from './accounts/categories.ts'
import { promoProjection } from './accounts/promo-projection.ts'
import { rosterHooks } from './accounts/roster-hooks.ts'
import { bulkChanges } from './bulk-changes.ts'
import { changeErrors } from './change-errors.ts'
import { changeTarget } from './change-target.ts'
import { changes } from './changes.ts'
import { createEmailContext } from './context.ts'
import { badges } from './counts/badges.ts'
import { counts } from './counts/counts.ts'
import { folderStats } from './counts/folder-stats.ts'
import { emailGone } from './email-gone.ts'
import { clearList } from './list/clear-list.ts'
import { listLoad } from './list/list-load.ts'
import { listRefresh } from './list/list-refresh.ts'
import { listWindow } from './list/list-window.ts'
import { olderPages } from './list/older-pages.ts'
import { markChanges } from './mark-changes.ts'
import { pushEvents } from './pushes/push-events.ts'
import { openMessage } from './reading/open-message.ts'
import { selection } from './reading/selection.ts'
import { threadAttachments } from './reading/thread-attachments.ts'
import { threadCache } from './reading/thread-cache.ts'
import { threadDrawers } from './reading/thread-drawers.ts'
import { threadMembers } from './reading/thread-members.ts'
import { resurfaced } from './resurfaced.ts'
import { scheduled } from './scheduled.ts'
import { snoozed } from './snoozed.ts'
import { spamChanges } from './spam-changes.ts'
import { stickyRows } from './sticky-rows.ts'
import { undoChanges } from './undo-changes.ts'

/**
 * Pinia runs this setup function once per Pinia instance, so the components of a window share the
 * one context made here. That context is what the action factories read and write, while
 * components see the merged object returned at the end.
 */
export const useEmailStore = defineStore('email', () => {
  const store = createEmailContext()
  // The order counts for `listLoad`: it sets up a watcher on the listed accounts, and Vue runs a
  // watcher's getter at once. That getter calls `actions.activeViewListTarget()`, so the factory
  // that supplies this action has to stay above `listLoad`.
  const actions = joinActions(store, [
    // The open message and its conversation.
    selection,
    emailGone,
    threadCache,
    threadAttachments,
    threadMembers,
    threadDrawers,

    // The accounts, and what they count.
    promoProjection,
    folderStats,
    counts,
    badges,
    accountScope,
    categories,
    accountNotices,

    // The list.
    stickyRows,
    listWindow,
    olderPages,
    clearList,
    scheduled,
    resurfaced,
    snoozed,
    listLoad,
    listRefresh,

    // The user's changes of messages.
    changeErrors,
    openMessage,
    changeTarget,
    changes,
    markChanges,
    bulkChanges,
    spamChanges,
    undoChanges,

    // The pushes of the main process.
    pushEvents,
    rosterHooks,
  ])

  // Passes a function and not two numbers, so that a report has the sizes at the time it is made.
  // The map's size counts conversations, not messages: three messages cached under one thread are
  // one entry.
  registerPerfGauges(() => ({
    listRows: store.state.emails.length,
    threadCacheEntries: store.state.threadMessagesCache.size,
  }))

  // The roster store owns these three. Plain destructuring would copy their present values,
  // whereas `storeToRefs` keeps them in step with the roster.
  const { accounts, accountsInitialized, accountsServerConfirmed } = storeToRefs(store.roster)
  const { activeAccount, isScheduledView, isSnoozedView, listKey, patchEmailRow } = store
  // `toRefs` ties each field to the shared state, so an assignment such as `store.emails = []`
  // reaches the factories too. It covers just the fields that exist now, so a new field needs an
  // initial value in the state. `actions` is spread last, so an action would replace a field of
  // the same name.
  return {
    ...toRefs(store.state),
    accounts,
    accountsInitialized,
    accountsServerConfirmed,
    activeAccount,
    isScheduledView,
    isSnoozedView,
    listKey,
    patchEmailRow,
    ...actions,
  }
})
