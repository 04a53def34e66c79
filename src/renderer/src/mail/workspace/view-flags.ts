// Decides which actions the viewed folder and the selection allow, for the toolbar, the menus and the shortcuts.

import { computed } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { GROUP_FOLDER_PREFIX, isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { resolveActiveFolderId } from '#shared/mail/folder-tree.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import { listOf } from '#shared/outside-values.ts'
import { findOnlyAccount } from '../account-rules.ts'
import { labelForFolderId } from '../folder-view.ts'
import { isGroupEmailInView } from '../group-read.ts'
import { listMoveTargets } from '../shown-folders.ts'
import type { WorkspaceContext } from './workspace-context.ts'

/**
 * The null is there because a view can be without a folder key. None of the lists below contains
 * it, so such a view hides nothing through them.
 */
type Keys = readonly (FolderKey | null)[]

/**
 * Each list extends the one before: a folder that hides the spam action also hides snooze and
 * archive. Spam itself loses snooze and archive, while the archive and all mail lose just archive.
 */
const KEYS_WITHOUT_SPAM: Keys = ['drafts', 'sent', 'trash', 'outbox']
const KEYS_WITHOUT_SNOOZE: Keys = [...KEYS_WITHOUT_SPAM, 'spam']
const KEYS_WITHOUT_ARCHIVE: Keys = [...KEYS_WITHOUT_SNOOZE, 'archive', 'allmail']

/**
 * Everything returned here except the label is derived from a few shared computed values, above
 * all the shown account and the bulk mode, so a change to one of those reaches several flags.
 */
export const createViewFlags = ({ store, state, list, findAccount }: WorkspaceContext) => {
  const isViewing = (keys: Keys) => computed(() => keys.includes(store.activeFolderKey))
  // A single selected row is treated like an ordinary selection, so bulk mode starts at two.
  const isBulkMode = computed(() => state.bulkSelection.count >= 2)
  const selectedThreadCtx = computed(() => list.value?.selectedThreadContext() ?? null)
  const isTrash = isViewing(['trash'])
  /** The account whose mail is shown. Null in the view of several accounts. */
  const shownAccountId = computed(() => store.activeAccountId ?? findOnlyAccount(store.accounts)?.id ?? null)
  // Takes the shown account and not the active one, so it also works in the view of all accounts
  // while there is one account.
  const canPermanentlyDelete = computed(() => isTrash.value && isImapAccountId(shownAccountId.value))

  // Looks at the open message and the selection first, then at the members of the selected
  // conversation, and last at the folder. Bulk mode answers false without looking.
  const selectionIsGroupPost = computed(() => {
    if (isBulkMode.value) return false
    const { detail, selection, activeFolderId } = store
    if ([detail, selection].some(email => isGroupEmailInView(email, activeFolderId))) return true
    const thread = selectedThreadCtx.value
    if (!thread) return false
    // A conversation member is looked up by its id among the list rows first and then in the
    // cached conversation. One found in neither is left out.
    const loaded = [...store.emails, ...listOf(store.threadMessagesCache.get(thread.threadId))]
    const members = thread.members.flatMap(member => loaded.find(({ id }) => id === member.id) ?? [])
    // With no member loaded there is nothing to examine, so the folder decides.
    return members.length > 0
      ? members.some(member => isGroupEmailInView(member, activeFolderId))
      : isGroupFolderId(activeFolderId, store.activeAccountId)
  })

  // A single message is moved within its own account, which matters when the list mixes accounts.
  // A bulk selection takes the shown account, and if no account is found the list of targets is
  // empty.
  const moveTargetAccount = computed(() => {
    const ownerId = isBulkMode.value ? null : store.selection?.accountId
    return findAccount(ownerId || shownAccountId.value)
  })

  return {
    viewLabel: computed(() => readViewLabel(store)),
    isBulkMode,
    shownAccountId,
    selectedThreadCtx,
    selectionIsGroupPost,
    hideArchiveAction: isViewing(KEYS_WITHOUT_ARCHIVE),
    hideSpamAction: isViewing(KEYS_WITHOUT_SPAM),
    hideSnoozeAction: computed(
      () =>
        !appPreferences.snoozeEffective ||
        store.isScheduledView ||
        store.isSnoozedView ||
        KEYS_WITHOUT_SNOOZE.includes(store.activeFolderKey),
    ),
    bulkIsDrafts: isViewing(['drafts']),
    spamView: isViewing(['spam']),
    canPermanentlyDelete,
    deleteDisabledInTrash: computed(() => isTrash.value && !canPermanentlyDelete.value),
    moveTargetAccount,
    moveTargetFolders: computed(() =>
      moveTargetAccount.value ? listMoveTargets(moveTargetAccount.value) : [],
    ),
    moveCurrentFolderId: computed(() =>
      resolveActiveFolderId(moveTargetAccount.value, store.activeFolderKey, store.activeFolderId),
    ),
  }
}

/**
 * The order matters: the scheduled and snoozed views are tested before the folder key, and a
 * folder without a key is looked up as a group before it is looked up as a folder. The general
 * mail title is the last resort.
 */
const readViewLabel = (store: WorkspaceContext['store']): string => {
  const { t } = i18n.global
  const { activeAccount, activeFolderKey, activeFolderId } = store
  if (store.isScheduledView) return t('mail.folders.scheduled')
  if (store.isSnoozedView) return t('mail.folders.snoozed')
  if (activeFolderKey) return t(`mail.folders.${activeFolderKey}`)
  // The view holds a group as prefix plus id, so each group is brought into that form for the
  // comparison.
  const group = activeAccount?.groups?.find(({ id }) => GROUP_FOLDER_PREFIX + id === activeFolderId)
  return group?.displayName ?? labelForFolderId(activeAccount, activeFolderId, t) ?? t('nav.mail')
}
