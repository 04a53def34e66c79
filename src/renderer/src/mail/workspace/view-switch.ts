// Loads the list whenever the view changes. Any code may write the store's view or its filters. One watcher here
// loads the list, once for all changes of a tick, and decides what is kept after a change of account or folder.

import { computed, getCurrentScope, ref, watch } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { isVirtualFolderId } from '#shared/mail/folder-ids.ts'
import { findFolderByKey, hasLoadedFolderTree, resolveActiveFolderId } from '#shared/mail/folder-tree.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import { messageOf } from '#shared/outside-values.ts'
import { hasFolderOrGroup, nameFolderInView } from '../folder-view.ts'
import { useAccountsStore } from '../store/accounts.ts'
import { loadBesideOpenMessage } from './beside-open-message.ts'
import type { createComposerSlot } from './drafts/composer-slot.ts'
import type { createListFilters } from './list-filters.ts'
import type { SwitchOptions, WorkspaceContext } from './workspace-context.ts'

type Context = WorkspaceContext<typeof createListFilters | typeof createComposerSlot>
type Store = Context['store']

type View = Readonly<{ accountId: string | null; folderKey: FolderKey | null; folderId: string | null }>

const INBOX = { folderKey: 'inbox', folderId: null } as const

export const createViewSwitch = (context: Context) => {
  const { store, state, mail, log, findAccount, admitAccount, actions } = context
  const readLoaded = () => ({
    view: readView(store),
    listKey: store.listKey,
    isSearch: store.listSearchTerm.trim() !== '',
  })
  let loaded = readLoaded()
  let hasLoadedList = false
  const hasFirstView = ref(false)
  /** The options of the next change of the view. Set them right before the view is written. */
  let nextSwitch: SwitchOptions = {}

  const loadList = (): Promise<void> => {
    hasLoadedList = true
    loaded = readLoaded()
    const loading = store.loadEmails({ source: 'cache' })
    void store.refreshCategoryUnread()
    return loading
  }

  /** Loads the list again, and retries the folder's first sync if that has failed. */
  const loadListAgain = async (): Promise<void> => {
    await loadList()
    if (store.listAwaitingFirstSync) announceFolder()
  }

  watch(
    () => store.listKey,
    listKey => {
      // The user's last view is restored with the accounts. A link or a quick key may have opened a composer before.
      const options =
        state.composer && !hasFirstView.value ? { ...nextSwitch, preserveComposer: true } : nextSwitch
      nextSwitch = {}
      if (!isSameView(readView(store), loaded.view)) switchView(context, loaded.view, options, loadList)
      else if (listKey === loaded.listKey) return
      // The open message stays when the user ends a search: it may be one that was found.
      else if (loaded.isSearch && !store.listSearchTerm.trim())
        void loadBesideOpenMessage(store, loadListAgain)
      else void loadListAgain()
    },
  )
  const announceFolder = announceActiveFolder(context)

  const isShownFolderListed = (): boolean => hasFolderOrGroup(store.activeAccount, store.activeFolderId)
  // Leaves a folder that is no longer listed: it was renamed or deleted elsewhere, or is a group that the user has
  // left. Its list would have no name, and every change there would fail.
  watch(
    () => ({ view: readView(store), isListed: isShownFolderListed() }),
    ({ view, isListed }, before) => {
      if (isListed || !before.isListed || !isSameView(view, before.view)) return
      if (!hasLoadedFolderTree(store.activeAccount)) return
      nextSwitch = { preserveComposer: state.composer !== null }
      store.suppressFolderRestore = true
      writeView(store, { accountId: view.accountId, ...INBOX })
    },
  )

  /** Loads the shown folder again after the user has cleared the mail on this device. */
  const refillClearedList = async (): Promise<void> => {
    const hadRows = store.emails.length > 0
    // The main process must know the accounts again before it can refresh a folder.
    await mail.listAccounts({})
    announceFolder()
    await store.reloadListFromCache()
    if (hadRows && store.emails.length === 0) void loadList()
  }
  mail.onAccountsChanged(() => {
    refillClearedList().catch(error => log.debug(`[MailWorkspace] refill failed reason:${messageOf(error)}`))
  })

  // Asks again for scheduled and snoozed mail: only the backend has it, and no push follows a failed request.
  whenServersAnswerAgain(() => {
    void store.completeScheduledVisibility()
    void store.probeSnoozedVisibility()
    if (store.listError && (store.isScheduledView || store.isSnoozedView))
      void loadBesideOpenMessage(store, loadList)
  })

  // Reads the open message again: without the servers it may have been opened without the ids of its files.
  whenServersAnswerAgain(() => {
    void store.revalidateDetail()
    store.completeThreadAttachments()
  })

  // Loads what is missing in the list: without new mail no push would start that.
  whenServersAnswerAgain(() => {
    void store.reloadListFromCache().then(() => store.loadMoreEmails('gap'))
  })

  const scope = getCurrentScope()
  const showFirstView = async (): Promise<void> => {
    await useAccountsStore().ensureLoaded()
    if (!scope?.active) return
    // Restoring the user's last view may have begun to load the list.
    if (!hasLoadedList) void loadList()
    void store.refreshFailedDraftIds()
    hasFirstView.value = true
    const accountProvider = providerOf(store.activeAccountId)
    featureFunnel.view('inbox_list', { surface: 'mail_list', accountProvider })
    featureFunnel.view('compose', { surface: 'mail_list' })
  }
  const firstView = showFirstView()

  /** Shows a folder without the search that it may be filtered by. */
  const showWholeFolder = (view: View): void => {
    store.listSearchTerm = ''
    writeView(store, view)
  }

  return {
    hasFirstView,
    /** Resolves when the accounts are known and the first list has been requested. */
    waitForFirstView: () => firstView,

    /** Shows a folder of the viewed account, or of all accounts. Does nothing when there is no such folder. */
    showFolder(folderKey: FolderKey, { preserveComposer = false }: SwitchOptions = {}): void {
      const { activeAccount, activeAccountId: accountId, accounts } = store
      const owners = activeAccount ? [activeAccount] : accounts
      if (!owners.some(account => findFolderByKey(account, folderKey))) return
      const view = { accountId, folderKey, folderId: null }
      if (preserveComposer && !isSameView(view, readView(store))) {
        nextSwitch = { preserveComposer }
        // Otherwise the message that was last open there would replace the composer.
        store.suppressFolderRestore = true
      }
      showWholeFolder(view)
    },

    /** Shows a folder of an account, by default the viewed one. If the account has no such folder, its inbox. */
    navigateToView(accountId: string | null, folderId: string | null, options: SwitchOptions = {}): void {
      if (!admitAccount(accountId)) return
      const targetId = accountId || store.activeAccountId
      const account = findAccount(targetId)
      const folder = folderId && hasFolderOrGroup(account, folderId) && nameFolderInView(account, folderId)
      const view = { accountId: targetId, ...(folder || INBOX) }
      if (isSameView(view, readView(store))) return
      nextSwitch = options
      store.suppressFolderRestore = true
      writeView(store, view)
      // The sidebar opens the parents of the folder, so that its row can be marked.
      if (account && view.folderId)
        store.pendingFolderReveal = { accountId: account.id, folderId: view.folderId }
    },

    /** Shows an inbox and the message that was last open there. Null shows all accounts. */
    async openInbox(accountId?: string | null): Promise<void> {
      await firstView
      if (!admitAccount(accountId)) return
      actions.dropListFilters()
      showWholeFolder({ accountId: accountId === undefined ? store.activeAccountId : accountId, ...INBOX })
      store.activeCategory = 'all'
    },
  }
}

const switchView = (
  context: Context,
  left: View,
  options: SwitchOptions,
  loadList: () => Promise<void>,
): void => {
  const { store, state, actions } = context
  const { accountId, folderKey, folderId } = readView(store)
  if (!options.keepListSearch) store.listSearchTerm = ''

  store.rememberSelection(
    left.accountId,
    left.folderKey,
    left.folderId,
    state.composer ? null : store.selectedEmailId,
  )
  if (!options.preserveComposer) actions.stashComposer()
  store.pendingRestoreEmailId = store.suppressFolderRestore
    ? null
    : store.recallSelection(accountId, folderKey, folderId)
  store.suppressFolderRestore = false

  if (options.preserveComposer) void loadBesideOpenMessage(store, loadList)
  else {
    store.clearSelection()
    void loadList()
  }

  void store.refreshFailedDraftIds()
  if (store.activeFilter === 'unread') store.triggerUnreadCountsRefresh()
  mailTelemetry.folderSwitched({
    folder: folderId ?? folderKey,
    accountScope: accountId ? 'single' : 'aggregate',
    provider: providerOf(accountId),
  })
}

/**
 * Tells the main process which folder is viewed, and it refreshes that folder at once. This has its own watcher,
 * because the first view does not count as a change, and the folders of a new account are known only later. Returns a
 * function that repeats the message.
 */
const announceActiveFolder = ({ store, mail, log }: Context): (() => void) => {
  const realFolderId = computed(() => {
    const { activeAccount, activeFolderKey, activeFolderId } = store
    const id = activeAccount && resolveActiveFolderId(activeAccount, activeFolderKey, activeFolderId)
    return id && !id.startsWith('aggregate:') && !isVirtualFolderId(id) ? id : null
  })
  const announce = (): void => {
    const { activeAccountId: accountId } = store
    const folderId = realFolderId.value
    if (!accountId || !folderId) return
    mail
      .setActiveFolder({ accountId, folderId })
      .catch(error => log.debug(`[MailWorkspace] setActiveFolder failed reason:${messageOf(error)}`))
  }
  watch([() => store.activeAccountId, realFolderId], announce, { immediate: true })
  return announce
}

const readView = (store: Store): View => ({
  accountId: store.activeAccountId,
  folderKey: store.activeFolderKey,
  folderId: store.activeFolderId,
})

const writeView = (store: Store, view: View): void => {
  store.activeAccountId = view.accountId
  store.activeFolderKey = view.folderKey
  store.activeFolderId = view.folderId
}

const isSameView = (one: View, other: View): boolean =>
  one.accountId === other.accountId && one.folderKey === other.folderKey && one.folderId === other.folderId

const providerOf = (accountId: string | null) =>
  accountId ? providerKindFromAccountId(accountId) : undefined
