// Changes the flags and the read state of messages.

import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { isGroupEmailInView } from '../../group-read.ts'
import { unwrap } from '../../mail-error.ts'
import type { changeErrors } from './change-errors.ts'
import type { changeTarget } from './change-target.ts'
import type { EmailContext } from './context.ts'
import type { stickyRows } from './sticky-rows.ts'

type Store = EmailContext<typeof changeErrors | typeof changeTarget | typeof stickyRows>

/**
 * The account may be left out. setMark then takes it from the row it finds for the message.
 */
type Mark = Readonly<{
  emailId: string
  accountId?: string | null | undefined
  marked: boolean
  source?: string | undefined
}>

type Selection = Readonly<{ ids: readonly string[] }>

/**
 * Each change settles its target first, then notes rows that must stay listed, and only after that
 * patches the rows. The toggles patch after the attempt has succeeded, the other three before it
 * starts.
 */
export const markChanges = (store: Store) => {
  const { state, mail, actions, log } = store

  // Must run before the patch. It picks rows by the flag they still have, and after a patch to
  // unflagged it would find none to note.
  const keepUnflaggedListed = (emailIds: readonly string[]): void => {
    for (const { id, threadId, isStarred } of store.findEmailRows(emailIds))
      if (isStarred) actions.noteFlaggedStickyUnflag(id, threadId ?? null)
  }

  // The counterpart for reading, with the same order: rows that are already read are passed over.
  const keepReadListed = (emailIds: readonly string[]): void => {
    for (const { id, threadId, unread } of store.findEmailRows(emailIds))
      if (unread) actions.noteUnreadStickyRead(id, threadId ?? null)
  }

  return {
    /** The two toggles show the change once it is queued. */
    async toggleStarSelected(source = 'unknown'): Promise<void> {
      const target = actions.resolveSelected()
      if (!target) return
      const { row, account } = target
      const change = { emailId: row.id, accountId: account.id, isStarred: !row.isStarred, source }
      // Needs no check of the direction. When the toggle is about to flag a message, its row is
      // not starred yet and nothing is noted.
      keepUnflaggedListed([row.id])
      if (await actions.attemptChange('toggleStarBatch', () => mail.toggleStar(change)))
        store.patchEmailRow(row.id, { isStarred: change.isStarred })
    },

    async toggleReadSelected(source = 'unknown'): Promise<void> {
      const target = actions.resolveSelected()
      if (!target || isGroupEmailInView(target.row, state.activeFolderId)) return
      const { row, account } = target
      // An unread row has unread true, so the change asks for isRead true, and the patch below
      // then sets unread to false. The patch takes its value from this object, so it shows what
      // was sent even if the row has changed during the wait.
      const change = { emailId: row.id, accountId: account.id, isRead: row.unread, source }
      keepReadListed([row.id])
      if (await actions.attemptChange('markReadBatch', () => mail.markRead(change)))
        store.patchEmailRow(row.id, { unread: !change.isRead })
    },

    /** Flags or unflags a message. That shows at once, and is reverted when it fails. */
    async setMark({ emailId, marked, source, ...mark }: Mark): Promise<void> {
      if (store.isScheduledView.value) return
      // A message can be open without being in the list, so the open detail serves as the second
      // source of the account and the earlier flag.
      const row = store.findEmailRow(emailId) ?? (state.detail?.id === emailId ? state.detail : null)
      // An empty account id falls back to the row as well, not only null or undefined.
      const accountId = mark.accountId || row?.accountId
      if (!accountId || !store.findAccount(accountId)) {
        const reason = accountId ? `account_not_registered account_id:${accountId}` : 'no_account'
        log.error(`[EmailStore] setMark aborted reason:${reason} email_id:${emailId}`)
        return
      }
      if (!marked) keepUnflaggedListed([emailId])
      store.patchEmailRow(emailId, { isStarred: marked })
      // Counted before the attempt, so a change that fails later is counted too.
      track('mail_mark_toggled', { marked, scope: 'single' })
      // Taken before the wait. If another user has signed in by the time a failure comes back, the
      // revert must not touch that user's rows.
      const isSameUser = store.user.fence()
      const isQueued = await actions.attemptChange('toggleStarBatch', () =>
        mail.toggleStar({ emailId, accountId, isStarred: marked, source }),
      )
      // Without a row the earlier flag is unknown, so there is nothing to go back to.
      if (!isQueued && row && isSameUser()) store.patchEmailRow(emailId, { isStarred: row.isStarred })
    },

    /** The two bulk changes show at once. After a failure the next reload of the list reverts them. */
    async bulkMarkRead(
      { ids, isRead }: Selection & Readonly<{ isRead: boolean }>,
      source = 'unknown',
    ): Promise<void> {
      const items = actions.buildBulkItems(ids)
      // With nothing to send, the rows stay unpatched too. Otherwise the list would show a change
      // that was never requested.
      if (items.length === 0) return
      if (isRead) keepReadListed(ids)
      store.patchEmailRows(ids, { unread: !isRead })
      await actions.attemptListChange('markReadBatch', async () =>
        unwrap(await mail.markReadBatch({ items, isRead, source }), 'markReadBatch'),
      )
    },

    async bulkMark(
      { ids, marked }: Selection & Readonly<{ marked: boolean }>,
      source = 'unknown',
    ): Promise<void> {
      const items = actions.buildBulkItems(ids)
      if (items.length === 0) return
      if (!marked) keepUnflaggedListed(ids)
      store.patchEmailRows(ids, { isStarred: marked })
      // Counts the items that are sent, which need not be as many as the ids passed in.
      track('mail_mark_toggled', { marked, scope: 'bulk', count: items.length })
      await actions.attemptListChange('toggleStarBatch', async () =>
        unwrap(await mail.toggleStarBatch({ items, isStarred: marked, source }), 'toggleStarBatch'),
      )
    },
  }
}
