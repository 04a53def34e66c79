// Connects the store to the pushes of the main process, for as long as the mail screen is mounted.

import { readFromMain } from '#renderer/core/bridge.ts'
import { maskedFolderKey } from '#shared/mail/folder-ids.ts'
import { findFolderById } from '#shared/mail/folder-tree.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { AccountsUpdate, FolderSyncEnd, FolderSyncStart } from '#shared/types/mail-events.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import { deriveGroupReadParams } from '../../../group-read.ts'
import type { accountScope } from '../accounts/account-scope.ts'
import type { EmailContext } from '../context.ts'
import type { emailGone } from '../email-gone.ts'
import type { listLoad } from '../list/list-load.ts'
import { createEmailUpdates } from './email-updates.ts'
import { createNewMailboxPushes } from './new-mailbox-pushes.ts'
import { createNotificationPushes } from './notification-pushes.ts'

type Store = Parameters<typeof createEmailUpdates>[0] &
  Parameters<typeof createNewMailboxPushes>[0] &
  Parameters<typeof createNotificationPushes>[0] &
  EmailContext<typeof emailGone | typeof accountScope | typeof listLoad>

type EmailReference = Readonly<{ accountId: string; emailId: string }>

export const pushEvents = (store: Store) => {
  const { internal, user, roster, actions } = store
  const handleEmailsUpdate = createEmailUpdates(store)
  const followNewMailbox = createNewMailboxPushes(store)
  const followNotifications = createNotificationPushes(store)

  /** Returns a function that detaches the store. A sign-out detaches too. */
  const attachEventBus = (): (() => void) => {
    if (!readFromMain(main => main.mail)) return () => {}
    const generation = ++store.generations.attachment
    const isCurrent = () => store.generations.attachment === generation
    const removers = [
      // The roster comes first, so that it has stored a pushed list before the listeners below run.
      roster.attach(),
      followNotifications(isCurrent),
      user.listen(main =>
        main.mail?.onAccountsUpdated(update => isCurrent() && handleAccountsUpdate(store, update)),
      ),
      user.listen(main => main.mail?.onEmailsUpdated(handleEmailsUpdate)),
      user.listen(main => main.mail?.onFolderSyncStarted(folder => handleSyncStart(store, folder))),
      user.listen(main => main.mail?.onFolderSyncCompleted(end => handleSyncEnd(store, end))),
      followNewMailbox(),
      user.listen(main => main.mail?.onEmailDetailUpdated(email => void rereadShownEmail(store, email))),
      user.listen(main =>
        main.mail?.onEmailDetailUpdated(email => void refreshShownInvitation(store, email)),
      ),
      user.listen(main =>
        main.mail?.onEmailRemoved(({ accountId, emailId }) => {
          if (isInScope(store, accountId)) actions.handleEmailGone(emailId, 'removed')
        }),
      ),
      user.listen(main =>
        main.mail?.onEmailUnmappedFromFolder(({ accountId, folderId, emailId }) => {
          if (actions.syncEventMatchesActiveView(accountId, folderId))
            actions.handleEmailGone(emailId, 'unmapped')
        }),
      ),
    ]
    return () => {
      for (const remove of removers.splice(0)) remove()
      // The end of these syncs would no longer be received.
      if (isCurrent()) internal.syncingFolders = new Map()
    }
  }

  return { attachEventBus }
}

const handleAccountsUpdate = (store: Store, update: AccountsUpdate): void => {
  const { actions } = store
  const { accounts, createdFolderId: folderId, createdFolderAccountId } = update
  if (!Array.isArray(accounts)) return
  actions.reconcileActiveSelection(accounts)
  actions.refreshLocalCounts(accounts.map(({ id }) => id))

  if (!folderId) return
  const accountId = createdFolderAccountId ?? accounts.find(account => findFolderById(account, folderId))?.id
  if (accountId) requestFolderReveal(store, { accountId, folderId })
}

const requestFolderReveal = ({ state }: Store, folder: AccountFolder): void => {
  state.pendingFolderReveal = folder
}

const handleSyncStart = ({ internal }: Store, folder: FolderSyncStart): void => {
  internal.syncingFolders = new Map(internal.syncingFolders).set(syncKeyOf(folder), folder)
}

const handleSyncEnd = (store: Store, end: FolderSyncEnd): void => {
  const { state, internal, actions } = store
  if (actions.syncEventMatchesActiveView(end.accountId, end.folderId)) {
    const ok = end.ok === true
    if (ok && internal.listErrorSource === 'sync') store.clearListError()
    internal.viewSyncSettledCount++
    internal.viewSyncLastOk = ok
    if (state.listAwaitingFirstSync) void actions.settleFirstSync(ok)
  }
  const remaining = new Map(internal.syncingFolders)
  if (remaining.delete(syncKeyOf(end))) internal.syncingFolders = remaining
}

const rereadShownEmail = async (store: Store, { accountId, emailId }: EmailReference): Promise<void> => {
  const { state, user, mail, log } = store
  const findMember = () => state.thread?.find(({ id }) => id === emailId)
  if (!isInScope(store, accountId) || !store.findAccount(accountId) || !state.selectedEmailId) return
  if (state.selectedEmailId !== emailId && !findMember()) return

  const findShown = () => (state.detail?.id === emailId ? state.detail : findMember())
  const shownBefore = findShown()
  const isSameUser = user.fence()
  try {
    // Without `skipSilentRefresh` the read would start a background refresh, which pushes the same event again.
    const read = await mail.readEmail({ emailId, accountId, skipSilentRefresh: true })
    if (!isSameUser()) return
    const shown = findShown()
    const groupId = shown?.groupId || deriveGroupReadParams(shown, null, state.activeFolderId)?.groupId
    const fresh = {
      ...read,
      ...(groupId && { groupId }),
      // What the user has marked meanwhile is newer than this answer.
      ...(shown && shown !== shownBefore && { isStarred: shown.isStarred, unread: shown.unread }),
    }
    if (state.selectedEmailId === emailId) state.detail = fresh
    if (state.thread && findMember())
      state.thread = state.thread.map(member => (member.id === emailId ? fresh : member))
  } catch (error) {
    log.debug(`[EmailStore] detail refresh failed email_id:${emailId} reason:${messageOf(error)}`)
  }
}

/** Reads the shown invitation again when a newer message may have moved or cancelled its meeting. */
const refreshShownInvitation = async (
  store: Store,
  { accountId, emailId }: EmailReference,
): Promise<void> => {
  const { state, mail, log } = store
  const { detail } = state
  const shown = detail?.calendarInvitation
  if (!shown || detail.groupId || detail.id === emailId || detail.accountId !== accountId) return
  try {
    const { calendarInvitation: news } = await mail.readEmail({
      emailId,
      accountId,
      cacheOnly: true,
      skipSilentRefresh: true,
    })
    // Only a lower number is old news: many cancellations have the same number as their invitation.
    if (news?.uid !== shown.uid || news.sequence < shown.sequence) return
    // `openEmail` may answer from the cache and push the fresh message later. For an invitation without any text no
    // push comes, so it is read again here.
    await mail.openEmail({ emailId: detail.id, accountId, conversationView: false })
    await rereadShownEmail(store, { accountId, emailId: detail.id })
  } catch (error) {
    log.debug(`[EmailStore] invitation refresh failed email_id:${emailId} reason:${messageOf(error)}`)
  }
}

/** True for an event that names no account: it may be about any. */
const isInScope = ({ state }: Store, accountId: string | null): boolean =>
  state.activeAccountId === null || accountId === null || accountId === state.activeAccountId

const syncKeyOf = ({ accountId, folderId }: AccountFolder): string => maskedFolderKey(accountId, folderId)
