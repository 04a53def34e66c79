// Decides whose mail the view shows: that of one account or of all. The choice is restored at the start and follows
// the roster.

import { watch } from 'vue'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { isGroupFolderId, isVirtualFolderId } from '#shared/mail/folder-ids.ts'
import { hasLoadedFolderTree, resolveFolderId } from '#shared/mail/folder-tree.ts'
import type { Account } from '#shared/types/account.ts'
import { accountOwnsFolderId } from '../../../account-rules.ts'
import { hasFolderOrGroup } from '../../../folder-view.ts'
import type { EmailContext } from '../context.ts'
import type { selection } from '../reading/selection.ts'
import type { ListTarget } from '../state.ts'
import { readStoredChoice, storeChoice } from './stored-choices.ts'

/** Stored in place of an account's id. */
const ALL_ACCOUNTS = 'all'

export const accountScope = (store: EmailContext<typeof selection>) => {
  const { state, user, roster, activeAccount, actions } = store
  const start = user.state(() => ({ hasChosenScope: false }))

  const showInbox = (): void => {
    state.activeFolderKey = 'inbox'
    state.activeFolderId = null
  }

  const canShowView = (accountId: string | null): boolean => {
    const { activeFolderKey, activeFolderId } = state
    // The view of all accounts finds its folders by key. Only the ids of Scheduled and Snoozed are the same in every
    // account.
    if (!accountId) return !activeFolderId || isVirtualFolderId(activeFolderId)
    const account = store.findAccount(accountId)
    if (isGroupFolderId(activeFolderId)) return hasFolderOrGroup(account, activeFolderId)
    if (activeFolderId) return accountOwnsFolderId(account, activeFolderId)
    // Only Gmail has "Starred" and "Important". A new account is listed before its folders are.
    return !hasLoadedFolderTree(account) || resolveFolderId(account, activeFolderKey) !== null
  }

  const chooseFirstScope = (accounts: readonly Account[]): void => {
    const stored = readStoredChoice('accountScope', roster.userId)
    if (stored === ALL_ACCOUNTS) {
      track('mail_scope_restored', { scope: 'aggregate' })
      return
    }
    const restored = accounts.find(({ id }) => id === stored)
    state.activeAccountId = restored?.id ?? selectDefaultAccountId(accounts)
    if (restored) track('mail_scope_restored', { scope: 'account' })
  }

  // Watched because screens also write the field themselves. Not synchronous: at a sign-out the user's id is gone by
  // then.
  watch(
    () => state.activeAccountId,
    accountId => storeChoice('accountScope', roster.userId, accountId ?? ALL_ACCOUNTS),
  )

  return {
    /** Null shows all accounts. */
    setAccountScope(accountId: string | null): void {
      if (accountId === state.activeAccountId) return
      if (!canShowView(accountId)) showInbox()
      state.activeAccountId = accountId
    },

    /**
     * Adapts the view to a new list of accounts. A push that comes before the user is known leaves the first choice
     * to the load, which can read what is stored.
     */
    reconcileActiveSelection(
      accounts: readonly Account[],
      isBoot = !roster.accountsInitialized && roster.userId !== null,
    ): void {
      if (accounts.length === 0) return
      // In the view of all accounts, only the message of a removed account is closed.
      const openAccountId = state.detail?.accountId
      if (openAccountId && !accounts.some(({ id }) => id === openAccountId)) actions.clearSelection()
      // These lists are not read from the cache, so the rows of a removed account are taken out here.
      if (store.isScheduledView.value || store.isSnoozedView.value)
        state.emails = state.emails.filter(({ accountId }) => accounts.some(({ id }) => id === accountId))
      if (state.activeAccountId && !accounts.some(({ id }) => id === state.activeAccountId)) {
        showInbox()
        state.activeAccountId = selectDefaultAccountId(accounts)
      } else if (isBoot && !state.activeAccountId && !start.hasChosenScope) chooseFirstScope(accounts)
      start.hasChosenScope ||= isBoot
    },

    /** The folders whose mail the list shows. Null while no folder is in view. */
    activeViewListTarget(): ListTarget | null {
      const { activeAccountId: accountId, activeFolderKey: folderKey } = state
      if (accountId) {
        const folderId = activeAccount.value && store.activeFolderIdFor(activeAccount.value)
        return folderId ? { kind: 'single', accountId, folderId, scope: [{ accountId, folderId }] } : null
      }
      if (!folderKey) return null
      const scope = roster.accounts.flatMap(account => {
        const folderId = resolveFolderId(account, folderKey)
        return folderId ? [{ accountId: account.id, folderId }] : []
      })
      return { kind: 'aggregate', folderKey, scope }
    },

    syncEventMatchesActiveView(accountId: string, folderId: string): boolean {
      const account = store.findAccount(accountId)
      if (!account) return false
      if (!state.activeAccountId) return resolveFolderId(account, state.activeFolderKey) === folderId
      return accountId === state.activeAccountId && store.activeFolderIdFor(account) === folderId
    },
  }
}

const selectDefaultAccountId = (accounts: readonly Account[]): string | null => {
  const connected = accounts.filter(({ isConnected }) => isConnected)
  return (connected.find(({ isDefault }) => isDefault) ?? connected[0] ?? accounts[0])?.id ?? null
}
