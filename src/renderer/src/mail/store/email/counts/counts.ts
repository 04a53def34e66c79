// The numbers of the sidebar: each account's inbox and drafts, and the unread mail of all other folders.
// No failure here is shown: the last number stays.

import { maskedFolderKey } from '#shared/mail/folder-ids.ts'
import { repeatWhileAsked } from '#shared/repeat-while-asked.ts'
import type { promoProjection } from '../accounts/promo-projection.ts'
import type { EmailContext } from '../context.ts'
import type { folderStats } from './folder-stats.ts'

const UNREAD_COUNTS_DELAY_MS = 2000

type CountField = 'inboxUnreadByAccount' | 'draftsCountByAccount'

type Work = {
  overridesRevision: number
  refreshOverrides: () => Promise<void>
  cancelScheduledRefresh: (() => void) | null
}

export const counts = (store: EmailContext<typeof folderStats | typeof promoProjection>) => {
  const { state, user, roster, mail, log, actions } = store
  const readOverrides = async (): Promise<void> => {
    const isSameUser = user.fence()
    const read = await mail.maskedFolderUnread().catch(() => null)
    if (!isSameUser() || !Array.isArray(read?.overrides) || read.revision <= work.overridesRevision) return
    work.overridesRevision = read.revision
    state.maskedFolderUnread = new Map(
      read.overrides.map(({ accountId, folderId, unread }) => [maskedFolderKey(accountId, folderId), unread]),
    )
  }

  const work = user.state<Work>(() => ({
    overridesRevision: -1,
    refreshOverrides: repeatWhileAsked(readOverrides),
    cancelScheduledRefresh: null,
  }))

  /** Counts an account's mail again. Returns whether the number was stored. */
  const refreshCount = async (field: CountField, accountId: string, count: typeof mail.countDrafts) => {
    if (!accountId) return false
    const isLatest = user.fenceLatest(`${field}:${accountId}`)
    const answer = await count({ accountId }).catch(() => null)
    if (!isLatest() || typeof answer?.count !== 'number') return false
    state[field] = new Map(state[field]).set(accountId, answer.count)
    return true
  }

  const runUnreadCountsRefresh = async (options: Readonly<{ force?: boolean }>): Promise<void> => {
    const isSameUser = user.fence()
    try {
      const accounts = await mail.refreshUnreadCounts(options)
      // While the mailbox is closed, the answer has no accounts. When the last account is removed, a push says so.
      if (isSameUser() && accounts.length > 0) roster.accounts = actions.reconcilePromoProjection(accounts)
    } catch (error) {
      log.warn('[EmailStore] refreshUnreadCounts failed', error)
    }
  }

  const refreshInboxUnread = async (accountId: string): Promise<void> => {
    if (await refreshCount('inboxUnreadByAccount', accountId, mail.countInboxUnread))
      actions.showLocalInboxUnread()
  }

  const refreshDraftsCount = async (accountId: string): Promise<void> => {
    await refreshCount('draftsCountByAccount', accountId, mail.countDrafts)
  }

  /**
   * Reads the unread numbers of folders with waiting changes, which the server does not count yet. Resolves when they
   * are current.
   */
  const refreshMaskedFolderUnread = (): Promise<void> => work.refreshOverrides()

  return {
    refreshInboxUnread,
    refreshDraftsCount,
    refreshMaskedFolderUnread,

    /** Counts inbox and drafts of these accounts again, and the overrides of all. Asks no server. */
    refreshLocalCounts(accountIds: Iterable<string>): void {
      for (const accountId of accountIds) {
        void refreshInboxUnread(accountId)
        void refreshDraftsCount(accountId)
      }
      void refreshMaskedFolderUnread()
    },

    /** Reads the drafts that could not be stored on their server, of the viewed account or of all. */
    async refreshFailedDraftIds(): Promise<void> {
      const isLatest = user.fenceLatest('failedDraftIds')
      const accountIds = state.activeAccountId ? [state.activeAccountId] : roster.accounts.map(({ id }) => id)
      const lists = accountIds.map(accountId => mail.listFailedDraftIds({ accountId }))
      const ids = await Promise.all(lists).catch(() => null)
      if (ids && isLatest()) state.failedDraftIds = new Set(ids.flat())
    },

    /** Asks the servers for their counts once a series of changes has ended. */
    scheduleUnreadCountsRefresh(): void {
      work.cancelScheduledRefresh?.()
      work.cancelScheduledRefresh = user.setTimeout(
        () => void runUnreadCountsRefresh({}),
        UNREAD_COUNTS_DELAY_MS,
      )
    },
    triggerUnreadCountsRefresh(): void {
      work.cancelScheduledRefresh?.()
      void runUnreadCountsRefresh({ force: true })
    },
  }
}
