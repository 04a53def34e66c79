// Which list is shown. Anyone may write the store's view or its filters; one watcher here loads the list, once for all
// that has changed in a tick, and decides what survives a change of account or folder.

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
  /** Set right before the view is written, for the one switch that follows. */
  let nextSwitch: SwitchOptions = {}

  const loadList = (): Promise<void> => {
    hasLoadedList = true
    loaded = readLoaded()
    const loading = store.loadEmails({ source: 'cache' })
    void store.refreshCategoryUnread()
    return loading
  }

  /** Only entering a folder asks for its first sync. When that has failed, its list would wait for minutes. */
  const loadListAgain = async (): Promise<void> => {
    await loadList()
    if (store.listAwaitingFirstSync) announceFolder()
  }

  watch(
    () => store.listKey,
    listKey => {
      // The accounts bring the user's last mailbox. A link or a quick key may have opened a composer before.
      const options =
        state.composer && !hasFirstView.value ? { ...nextSwitch, preserveComposer: true } : nextSwitch
      nextSwitch = {}
      if (!isSameView(readView(store), loaded.view)) switchView(context, loaded.view, options, loadList)
      else if (listKey === loaded.listKey) return
      // Whoever ends the search reads on in what it has found.
      else if (loaded.isSearch && !store.listSearchTerm.trim())
        void loadBesideOpenMessage(store, loadListAgain)
      else void loadListAgain()
    },
  )
  const announceFolder = announceActiveFolder(context)

  const isShownFolderListed = (): boolean => hasFolderOrGroup(store.activeAccount, store.activeFolderId)
  // Renamed or deleted elsewhere, or a group that the user has left. Its list would stay without a name, and every
  // change there would fail.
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

  /** What the user has cleared from the device comes back with the folder that is shown. */
  const refillClearedList = async (): Promise<void> => {
    const hadRows = store.emails.length > 0
    // Until the main process knows the accounts again, it can refresh nothing.
    await mail.listAccounts({})
    announceFolder()
    await store.reloadListFromCache()
    if (hadRows && store.emails.length === 0) void loadList()
  }
  mail.onAccountsChanged(() => {
    refillClearedList().catch(error => log.debug(`[MailWorkspace] refill failed reason:${messageOf(error)}`))
  })

  // Only the backend keeps what is scheduled or snoozed, and no push follows a request that has failed.
  whenServersAnswerAgain(() => {
    void store.completeScheduledVisibility()
    void store.probeSnoozedVisibility()
    if (store.listError && (store.isScheduledView || store.isSnoozedView))
      void loadBesideOpenMessage(store, loadList)
  })

  // A message that was opened without them can lack the ids by which its files are fetched.
  whenServersAnswerAgain(() => {
    void store.revalidateDetail()
    store.completeThreadAttachments()
  })

  // Without new mail no push tells the list that it can load older mail again.
  whenServersAnswerAgain(() => {
    void store.reloadListFromCache().then(() => store.loadMoreEmails('gap'))
  })

  const scope = getCurrentScope()
  const showFirstView = async (): Promise<void> => {
    await useAccountsStore().ensureLoaded()
    if (!scope?.active) return
    // The accounts can bring the user's last mailbox with them, and so a switch that has begun to load it.
    if (!hasLoadedList) void loadList()
    void store.refreshFailedDraftIds()
    hasFirstView.value = true
    const accountProvider = providerOf(store.activeAccountId)
    featureFunnel.view('inbox_list', { surface: 'mail_list', accountProvider })
    featureFunnel.view('compose', { surface: 'mail_list' })
  }
  const firstView = showFirstView()

  /** Whoever asks for a folder wants all of it, also when a search has led there before. */
  const showWholeFolder = (view: View): void => {
    store.listSearchTerm = ''
    writeView(store, view)
  }

  return {
    hasFirstView,
    /** Settles when the roster is there and the first list has been asked for. */
    waitForFirstView: () => firstView,

    /** Of the viewed account, or of all of them. Nothing happens where there is no such folder. */
    showFolder(folderKey: FolderKey, { preserveComposer = false }: SwitchOptions = {}): void {
      const { activeAccount, activeAccountId: accountId, accounts } = store
      const owners = activeAccount ? [activeAccount] : accounts
      if (!owners.some(account => findFolderByKey(account, folderKey))) return
      const view = { accountId, folderKey, folderId: null }
      if (preserveComposer && !isSameView(view, readView(store))) {
        nextSwitch = { preserveComposer }
        // The message that was open there would take the composer's place.
        store.suppressFolderRestore = true
      }
      showWholeFolder(view)
    },

    /** Without an account it stays in the viewed one. A folder that the account lacks leads to the inbox. */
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
      // Under a closed parent the sidebar would mark no folder at all.
      if (account && view.folderId)
        store.pendingFolderReveal = { accountId: account.id, folderId: view.folderId }
    },

    /** Null shows all accounts. The message that was open there comes back. */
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
 * The main process refreshes that folder at once. A watcher of its own, because the first view comes without a switch,
 * and the folders of a new account come after it. Returns what tells it once more.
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
