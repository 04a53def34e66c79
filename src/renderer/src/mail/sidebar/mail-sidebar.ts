// The behaviour of the sidebar. A chosen folder is written to the e-mail store, whose view the mail screen follows.

import { computed, nextTick, onMounted, type Ref, ref, shallowRef, watch } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { keepUnchanged } from '#renderer/core/keep-unchanged.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { supportsFolderCreation } from '#shared/mail/account-ids.ts'
import type { Account } from '#shared/types/account.ts'
import { markWholeFolderRead } from '../mark-all-read.ts'
import { arrangeFolders } from '../shown-folders.ts'
import { useEmailStore } from '../store/email/email-store.ts'
import { type CreateFolder, useFolderDraft } from './folder-draft.ts'
import {
  canCreateSubfolder,
  findMarkAllReadTarget,
  type MarkAllReadTarget,
  popupFolderMenu,
} from './folder-menu.ts'
import type { SidebarCounts } from './sidebar-entries.ts'
import { createSidebarFolds, rowIds } from './sidebar-folds.ts'
import { findRowElement } from './sidebar-keys.ts'
import {
  buildSections,
  type FolderRow,
  findActiveRowId,
  type SidebarSection,
  viewOfRow,
} from './sidebar-rows.ts'

export type SidebarInputs = SidebarCounts &
  Readonly<{
    /** Null in the view of all accounts. */
    activeAccountId: string | null
    activeFolderId: string | null
    /** Creates a folder. Without it, new folders are not offered. */
    createFolder?: CreateFolder | undefined
  }>

export const useMailSidebar = (inputs: SidebarInputs, tree: Readonly<Ref<HTMLElement | null>>) => {
  const store = useEmailStore()
  const user = useUserScope()
  const folds = createSidebarFolds()
  // The draft shares the folds with the sections, so opening a draft unfolds the very rows that
  // are rendered.
  const { draft, openFolderDraft, renameDraft, closeDraft, submitDraft } = useFolderDraft(folds)
  // A value here is a request that waits for confirmation. Nothing is marked as read until
  // confirmMarkAllRead runs.
  const markAllRead = shallowRef<Readonly<{ target: MarkAllReadTarget; folderLabel: string }> | null>(null)
  // Can name a row that has been folded away since, so tabStopId checks it against the shown rows.
  const focusedRowId = ref<string | null>(null)

  const accounts = computed(() => store.accounts.map(arrangeFolders))
  // Vue hands the previous result to the getter, and keepUnchanged compares the new sections with
  // it.
  const sections = computed((before?: readonly SidebarSection[]) =>
    keepUnchanged(
      before,
      buildSections(accounts.value, {
        counts: inputs,
        savedOrder: appPreferences.sidebarFolderOrder,
        isFolderExpanded: (accountId, folderId) => folds.isOpen(rowIds.folder(accountId, folderId)),
        t: key => i18n.global.t(key),
        folds,
        draft: draft.value,
      }),
    ),
  )
  const activeRowId = computed(() =>
    findActiveRowId(accounts.value, {
      accountId: inputs.activeAccountId,
      folderKey: store.activeFolderKey,
      folderId: inputs.activeFolderId,
    }),
  )
  // The one row that Tab enters: the last focused row if it is still shown, else the active row,
  // else the first. If a focused folder is folded away, Tab falls back to the active one. The
  // section of all accounts adds no heading id, and with no rows the result is undefined.
  const tabStopId = computed(() => {
    const shown = sections.value.flatMap(({ id, account, rows }) => [
      ...(account ? [id] : []),
      ...rows.map(row => row.id),
    ])
    return [focusedRowId.value, activeRowId.value].find(id => id && shown.includes(id)) ?? shown[0]
  })

  // Also runs at once, for a request that was stored before the sidebar existed.
  watch(
    () => store.pendingFolderReveal,
    async request => {
      if (!request) return
      // Cleared before anything else, so that the same folder can be requested again later. This
      // triggers the watcher once more, which then stops at the null check. A request for an
      // unknown account is dropped.
      store.pendingFolderReveal = null
      const account = accounts.value.find(({ id }) => id === request.accountId)
      if (!account) return
      folds.reveal(account, request.folderId)
      // The unfolded rows are not in the page until Vue has rendered them.
      await nextTick()
      const row = findRowElement(tree.value, rowIds.folder(account.id, request.folderId))
      row?.scrollIntoView({ block: 'nearest' })
    },
    { immediate: true },
  )

  const bringIntoView = (rowId: string | null | undefined): void => {
    const row = rowId ? findRowElement(tree.value, rowId) : null
    if (!row || !tree.value) return
    // With a view from 100 to 700, a row from 690 to 718 is scrolled up, while one from 300 to 328
    // stays where it is.
    const [place, view] = [row.getBoundingClientRect(), tree.value.getBoundingClientRect()]
    // Only if needed: after scrolling to a row, Tab continues from that row.
    if (place.top < view.top || place.bottom > view.bottom) row.scrollIntoView({ block: 'nearest' })
  }
  // The restored folder can be far down, and a notification or the rail can open a folder that is out of view.
  onMounted(() => bringIntoView(activeRowId.value))
  // Runs after rendering, because the row that became active may be new in the page.
  watch(activeRowId, bringIntoView, { flush: 'post' })

  // When the field for a new folder has closed, the focus returns to the row whose menu has opened it.
  watch(
    draft,
    open => {
      // When a focused field is removed, the browser leaves the focus on the body. If the user has
      // already clicked elsewhere, the focus is not taken away from there.
      if (!open && tabStopId.value && document.activeElement === document.body)
        findRowElement(tree.value, tabStopId.value)?.focus({ preventScroll: true })
    },
    { flush: 'post' },
  )

  return {
    isLoading: computed(() => !store.accountsInitialized && accounts.value.length === 0),
    sections,
    folds,
    activeRowId,
    tabStopId,
    markAllRead,
    draft,
    renameDraft,
    closeDraft,
    // Without createFolder this does nothing.
    submitDraft: async (): Promise<void> => inputs.createFolder && submitDraft(inputs.createFolder),

    rememberFocus({ target }: FocusEvent): void {
      // An element without a row id leaves the last row remembered, which is how the focus finds
      // its way back after a draft.
      if (target instanceof HTMLElement && target.dataset.rowId) focusedRowId.value = target.dataset.rowId
    },

    selectRow(row: FolderRow): void {
      const { accountId, folderKey, folderId } = viewOfRow(row)
      // The folder may be shown already, filtered by a search.
      store.listSearchTerm = ''
      // The three fields describe one view and are written together. Setting only some of them
      // would mix the old folder with the new account.
      store.activeAccountId = accountId
      store.activeFolderKey = folderKey
      store.activeFolderId = folderId
    },

    async onAccountContextMenu(click: MouseEvent, account: Account): Promise<void> {
      const canCreate = Boolean(inputs.createFolder) && supportsFolderCreation(account)
      const picked = await popupFolderMenu(click, { kind: 'account', canCreate, canMarkAllRead: false })
      // Passing null as the parent puts the new folder at the root of the account.
      if (picked === 'create') openFolderDraft(account, null)
    },

    async onFolderContextMenu(click: MouseEvent, row: FolderRow): Promise<void> {
      const canCreate = Boolean(inputs.createFolder) && canCreateSubfolder(row)
      // Worked out before the menu opens and used again after the choice, so the action hits what
      // was offered even if the accounts change in between.
      const target = findMarkAllReadTarget(row, accounts.value)
      const picked = await popupFolderMenu(click, {
        kind: 'folder',
        canCreate,
        canMarkAllRead: target !== null,
      })
      if (picked === 'create' && row.account) openFolderDraft(row.account, row.entry)
      if (picked === 'markAllRead' && target) markAllRead.value = { target, folderLabel: row.entry.label }
    },

    async confirmMarkAllRead(): Promise<void> {
      const target = markAllRead.value?.target
      // Cleared before the request, so the question closes at once and a second confirmation finds
      // no target.
      markAllRead.value = null
      if (target) await markWholeFolderRead(target, user)
    },
  }
}
