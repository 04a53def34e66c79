// The numbers of the sidebar: each account's inbox and drafts, and the unread mail of all other folders.
// No failure here is shown: the last number stays.

import { callMain } from '#renderer/core/bridge.ts'
import { maskedFolderKey } from '#shared/mail/folder-ids.ts'
import type { EmailContext } from '../context.ts'
import { awaitedMail } from '../pushes/awaited-mail.ts'

const UNREAD_COUNTS_DELAY_MS = 2000

type CountField = 'inboxUnreadByAccount' | 'draftsCountByAccount'

type Work = {
  /** By field and account. */
  latestRequests: Map<string, symbol>
  overridesRevision: number
  overridesRead: Promise<void> | null
  mustReadOverridesAgain: boolean
  cancelScheduledRefresh: (() => void) | null
}

export const counts = (store: EmailContext<'showLocalInboxUnread' | 'reconcilePromoProjection'>) => {
  const { state, user, roster, mail, log, actions } = store
  const work = user.state<Work>(() => ({
    latestRequests: new Map(),
    overridesRevision: -1,
    overridesRead: null,
    mustReadOverridesAgain: false,
    cancelScheduledRefresh: null,
  }))

  /** Answers how to tell later whether no newer request for the same has started. */
  const startRequest = (subject: string): (() => boolean) => {
    const request = Symbol(subject)
    work.latestRequests.set(subject, request)
    return () => work.latestRequests.get(subject) === request
  }

  /** Answers whether the number was taken. */
  const refreshCount = async (field: CountField, accountId: string, count: typeof mail.countDrafts) => {
    if (!accountId) return false
    const isLatest = startRequest(`${field}\0${accountId}`)
    const answer = await count({ accountId }).catch(() => null)
    if (!isLatest() || typeof answer?.count !== 'number') return false
    state[field] = new Map(state[field]).set(accountId, answer.count)
    return true
  }

  const readOverrides = async (): Promise<void> => {
    const isSameUser = user.fence()
    do {
      work.mustReadOverridesAgain = false
      const read = await mail.maskedFolderUnread().catch(() => null)
      if (!isSameUser()) return
      if (!read || !Array.isArray(read.overrides) || read.revision <= work.overridesRevision) continue
      work.overridesRevision = read.revision
      state.maskedFolderUnread = new Map(
        read.overrides.map(({ accountId, folderId, unread }) => [
          maskedFolderKey(accountId, folderId),
          unread,
        ]),
      )
    } while (work.mustReadOverridesAgain)
    work.overridesRead = null
  }

  const runUnreadCountsRefresh = async (options: Readonly<{ force?: boolean }>): Promise<void> => {
    const isSameUser = user.fence()
    try {
      const accounts = await mail.refreshUnreadCounts(options)
      if (isSameUser()) roster.accounts = actions.reconcilePromoProjection(accounts)
    } catch (error) {
      log.warn('[EmailStore] refreshUnreadCounts failed', error)
    }
  }

  return {
    async refreshInboxUnread(accountId: string): Promise<void> {
      if (await refreshCount('inboxUnreadByAccount', accountId, mail.countInboxUnread))
        actions.showLocalInboxUnread()
    },
    async refreshDraftsCount(accountId: string): Promise<void> {
      await refreshCount('draftsCountByAccount', accountId, mail.countDrafts)
    },

    /** Resolves when the overrides are current. Calls during a read cost one more read together. */
    refreshMaskedFolderUnread(): Promise<void> {
      work.mustReadOverridesAgain = true
      work.overridesRead ??= readOverrides()
      return work.overridesRead
    },

    async refreshFailedDraftIds(accountId?: string): Promise<void> {
      const isLatest = startRequest('failedDraftIds')
      const ownerId = accountId || state.activeAccountId
      if (!ownerId) {
        state.failedDraftIds = new Set()
        return
      }
      const answer = await callMain(main => awaitedMail(main)?.listFailedDraftIds?.({ accountId: ownerId }))
      if (isLatest() && answer.success && Array.isArray(answer.data))
        state.failedDraftIds = new Set(answer.data)
    },

    /** Asks the servers once a run of changes has ended. */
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
