// What every file of the e-mail store gets: the state, and the few functions on it that all of them need.

import { createEventHook } from '@vueuse/core'
import { computed } from 'vue'
import type { ActionFile, BuiltOn } from '#renderer/core/join-actions.ts'
import { keepUnchangedFields } from '#renderer/core/keep-unchanged.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { isScheduledFolderId, isSnoozedFolderId } from '#shared/mail/folder-ids.ts'
import { resolveActiveFolderId, resolveFolderId } from '#shared/mail/folder-tree.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { listCategoryTabs } from '../../category-tabs.ts'
import { useMail } from '../../mail-facade.ts'
import { useAccountsStore } from '../accounts.ts'
import {
  createEmailState,
  createGenerations,
  createInternalState,
  type EmailState,
  type InboxCategory,
  type ListErrorSource,
  type ThreadCache,
} from './state.ts'

/** `EmailContext<typeof folderStats>` is for a file that builds on that one, and calls its actions. */
export type EmailContext<Files extends ActionFile = never> = BuiltOn<
  ReturnType<typeof createEmailContext>,
  Files
>

/** The list that was shown at one moment, to compare with a later one. */
export type SelectorSnapshot = Readonly<{
  selector: string
  category: InboxCategory
  isSameUser: () => boolean
}>

/** The category scope of the inbox of all accounts. For one account it is the account's id. */
const ALL_ACCOUNTS_SCOPE = 'all'

export const createEmailContext = () => {
  const user = useUserScope()
  const roster = useAccountsStore()
  const state = keepUnchangedFields(user.state(createEmailState))
  const internal = user.state(createInternalState)
  const generations = createGenerations()
  user.onSignOut(() => {
    for (const name of Object.keys(generations) as (keyof typeof generations)[]) generations[name]++
  })

  const findAccount = (accountId: string | null | undefined): Account | null =>
    roster.accounts.find(({ id }) => id === accountId) ?? null

  const listSearchParam = (): string | undefined => state.listSearchTerm.trim() || undefined

  /** The inbox whose category tabs show. Null outside an inbox: no other folder has tabs. */
  const categoryScope = computed(() =>
    state.activeFolderKey === 'inbox' ? (state.activeAccountId ?? ALL_ACCOUNTS_SCOPE) : null,
  )
  const categoryTabs = computed(() => {
    const accountIds = state.activeAccountId ? [state.activeAccountId] : roster.accounts.map(({ id }) => id)
    return categoryScope.value ? listCategoryTabs(accountIds, appPreferences.unifiedCategoriesEnabled) : []
  })
  const isCategoryAvailable = (tab: InboxCategory): boolean =>
    tab === 'all' || categoryTabs.value.includes(tab)
  /**
   * The tab that filters the list. It is "all" when the inbox has lost the chosen tab, with a setting or an account:
   * that tab would filter the list unseen.
   */
  const category = computed((): InboxCategory => {
    if (!categoryScope.value) return 'all'
    const chosen = listSearchParam()
      ? internal.searchCategory
      : internal.inboxCategories.get(categoryScope.value)
    return chosen && isCategoryAvailable(chosen) ? chosen : 'all'
  })
  /** Names the viewed list with all its filters. */
  const listKey = computed(() =>
    JSON.stringify([
      state.activeAccountId,
      state.activeFolderKey,
      state.activeFolderId,
      state.activeFilter,
      state.filterFlagged,
      listSearchParam(),
      category.value,
    ]),
  )

  return {
    user,
    roster,
    state,
    internal,
    generations,
    mail: useMail(),
    log: getLogger('EmailStore'),
    /** Fires when the list has begun to lack mail between its rows. */
    gapFound: createEventHook(),

    activeAccount: computed(() => findAccount(state.activeAccountId)),
    isScheduledView: computed(() => isScheduledFolderId(state.activeFolderId)),
    isSnoozedView: computed(() => isSnoozedFolderId(state.activeFolderId)),
    categoryScope,
    categoryTabs,
    isCategoryAvailable,
    category,
    listSearchParam,
    listKey,
    findAccount,

    /** The id of the viewed folder in this account. */
    activeFolderIdFor: (account: Account): string | null =>
      resolveActiveFolderId(account, state.activeFolderKey, state.activeFolderId),

    /**
     * The viewed folder, for reads of a conversation's members: a message that is being deleted is gone only as seen
     * from its folder.
     */
    viewedFolder: (): string | undefined => state.activeFolderKey ?? state.activeFolderId ?? undefined,

    /** The folder from which a message of this account is removed when the user removes it from the list. */
    sourceFolderIdOf: (accountId: string): string | undefined =>
      state.activeFolderId ?? resolveFolderId(findAccount(accountId), state.activeFolderKey) ?? undefined,

    selectorSnapshot: (): SelectorSnapshot => ({
      selector: listKey.value,
      category: category.value,
      isSameUser: user.fence(),
    }),
    selectorMatches: (snapshot: SelectorSnapshot): boolean =>
      snapshot.isSameUser() && snapshot.selector === listKey.value,

    setListError(message: string, source: ListErrorSource): void {
      state.listError = message
      internal.listErrorSource = source
    },
    clearListError(): void {
      state.listError = null
      internal.listErrorSource = null
    },

    findEmailRow: (emailId: string) => findEmailRow(state, emailId),
    findEmailRows: (emailIds: readonly string[]) => findEmailRows(state, emailIds),
    patchEmailRow: (emailId: string, patch: Partial<EmailRow>) =>
      patchEmailRows(state, new Set([emailId]), patch),
    patchEmailRows: (emailIds: readonly string[], patch: Partial<EmailRow>) =>
      patchEmailRows(state, new Set(emailIds), patch),
  }
}

/**
 * Looks in the list first, then in the cached conversations, then among the selected rows outside the list's window.
 */
const findEmailRow = (state: EmailState, emailId: string): EmailRow | null =>
  [state.emails, ...state.threadMessagesCache.values(), state.selectedRowsOutside]
    .flat()
    .find(({ id }) => id === emailId) ?? null

/** Finds many rows, in the order of the ids. */
const findEmailRows = (state: EmailState, emailIds: readonly string[]): readonly EmailRow[] => {
  const known = [state.selectedRowsOutside, ...state.threadMessagesCache.values(), state.emails]
  const rows = new Map(known.flat().map(row => [row.id, row]))
  return emailIds.flatMap(id => rows.get(id) ?? [])
}

/** Changes the rows wherever they show. A list without any of them stays the same object, so it is not drawn again. */
const patchEmailRows = (state: EmailState, emailIds: ReadonlySet<string>, patch: Partial<EmailRow>): void => {
  const isTarget = ({ id }: EmailRow) => emailIds.has(id)
  const patchRow = (row: EmailRow) => (isTarget(row) ? { ...row, ...patch } : row)
  const patchRows = (rows: readonly EmailRow[]) => (rows.some(isTarget) ? rows.map(patchRow) : rows)
  const patchThreads = (threads: ThreadCache): ThreadCache =>
    [...threads.values()].some(members => members.some(isTarget))
      ? new Map([...threads].map(([threadId, members]) => [threadId, patchRows(members)]))
      : threads

  state.emails = patchRows(state.emails)
  state.selectedRowsOutside = patchRows(state.selectedRowsOutside)
  state.threadMessagesCache = patchThreads(state.threadMessagesCache)
  state.expandedThreadMembers = patchThreads(state.expandedThreadMembers)
  state.thread &&= patchRows(state.thread)
  state.detail &&= patchRow(state.detail)
}
