// The mail of the signed-in user. One instance lives as long as the process, and is opened and closed for each user.
// Its operations lie in files by subject and share its state.

import { systemClock } from '#main/foundation/clock.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { bindContext } from '#shared/bind-context.ts'
import { identityDisplayName } from '#shared/mail/identities.ts'
import type { NotificationDelivery } from '#shared/types/notifications.ts'
import type { ImapMessageMove, OpsQueueSummary } from '#shared/types/op-queue.ts'
import { createMailControlPlane } from '../mail-control-plane.ts'
import type { EmailCache } from '../sync/cache/email-cache.ts'
import { CoalescedRefresh } from '../sync/coalesced-refresh.ts'
import type { SchedulerMode } from '../sync/live/mail-scheduler.ts'
import { RateLimitGate } from '../sync/rate-limit-gate.ts'
import type { SyncManager } from '../sync/sync-manager.ts'
import { FolderUnreadCorrections } from '../sync/unread-corrections.ts'
import { createAddingState, wasAbandoned } from './accounts/adding/adding-state.ts'
import { _onAddAccountTimeout } from './accounts/adding/attempt-ends.ts'
import type { BindAnswer, BindOutcome } from './accounts/adding/bind-outcome.ts'
import { _completeBindFromPoll, completeBindFlow } from './accounts/adding/bind-return.ts'
import { registerBoundAccountsAndRefresh } from './accounts/adding/provisional-account.ts'
import { _onSyncNeedsReauth } from './accounts/auth-failures.ts'
import {
  getAccountEmail,
  getAccountPlatform,
  getAccountSelfEmails,
  isAccountKnown,
  listKnownAccounts,
  requireAccountEmail,
} from './accounts/lookups.ts'
import { refreshAccountsFromServer } from './accounts/refresh.ts'
import { registerAccounts } from './accounts/registry.ts'
import { type CloseOptions, closeMailbox } from './close-mailbox.ts'
import {
  reconcileViewport,
  refreshDraftsFolders,
  setActiveFolder,
  updateFolderManual,
} from './folder-activity.ts'
import { _onSyncFolderIdRejected, _resolveCanonicalFolderId } from './folder-ids.ts'
import { _resolveInboxFolderId, isCountedFromCache } from './folder-lookups.ts'
import { clearLocalCache, getCacheDir, getDbSizeBytes, hadAnyAccount } from './local-cache.ts'
import { createMailboxContext, type MailboxContext, type MailboxSurroundings } from './mailbox-context.ts'
import { catchUpWithServers } from './network-signals.ts'
import { countNotificationBadge, listNotificationEmails } from './notifications/badge-emails.ts'
import { notifyClassifiedMailArrived, resolveNotificationDelivery } from './notifications/deliveries.ts'
import {
  getNotificationBadgeMode,
  getNotificationMode,
  isEnhancedNotificationsEnabled,
} from './notifications/settings.ts'
import { openMailbox, reopenMailbox } from './open-mailbox.ts'
import { getLocalEmailById } from './reading/thread-members.ts'
import { listActiveFolderReadOps } from './unread/folder-read.ts'
import { _refreshUnreadCountsNow, UNREAD_COUNTS_MIN_INTERVAL_MS } from './unread/refresh-counts.ts'

type Defaulted = 'isSendByDraftRevisionEnabled' | 'now' | 'elapsedMs'

export type MailServiceOptions = Omit<MailboxSurroundings, Defaulted | 'api' | 'log'> &
  Partial<Pick<MailboxSurroundings, Defaulted>> &
  Readonly<{ emailApi: EmailApiService }>

export type MailService = ReturnType<typeof createMailService>

export const createMailService = ({ emailApi, ...options }: MailServiceOptions) => {
  const unreadCorrections = new FolderUnreadCorrections({
    isExcludedFolder: (accountId, folderId) => isCountedFromCache(context, accountId, folderId),
    // Tells the windows itself, because no snapshot and no cache event stands behind the counts that have changed.
    onFused: () =>
      options.sendToRenderers('mail', 'onAccountsUpdated', { accounts: listKnownAccounts(context) }),
  })
  const unreadCountsRefresher = new CoalescedRefresh(
    () => _refreshUnreadCountsNow(context),
    UNREAD_COUNTS_MIN_INTERVAL_MS,
    options.now,
  )
  const log = taggedLog('[MailService]')
  const adding = createAddingState({
    api: emailApi,
    log,
    clock: options.addingSurroundings.clock ?? systemClock,
    onPendingChanged: provider => options.sendToRenderers('mail', 'onAddAccountPending', { provider }),
    onTimeout: (provider, accountId) => _onAddAccountTimeout(context, provider, accountId),
    onPolled: (attemptId, answer) => void _completeBindFromPoll(context, attemptId, answer),
  })
  const context: MailboxContext = createMailboxContext(
    {
      api: emailApi,
      log,
      now: systemClock.now,
      elapsedMs: systemClock.elapsedMs,
      isSendByDraftRevisionEnabled: () => false,
      ...options,
    },
    {
      adding,
      unreadCorrections,
      unreadCountsRefresher,
      rateLimitGate: new RateLimitGate(),
      emptyFolderRecovery: {
        refetchAccounts: () =>
          void refreshAccountsFromServer(context, { force: true, reason: 'folders-empty-retry' }),
        enterFolder: (accountId, folderId) => setActiveFolder(context, accountId, folderId),
      },
    },
  )
  installApiHandlers(context)

  const sessionRestore = Promise.withResolvers<void>()
  let expectedOpening: Promise<unknown> = Promise.resolve()
  /** Settles at the end of the latest opening, closing or clearing. Never rejects. */
  let lastTurn: Promise<unknown> = Promise.resolve()
  const inTurn = (work: () => Promise<void>): Promise<void> => {
    const turn = lastTurn.then(work)
    lastTurn = Promise.allSettled([turn])
    return turn
  }

  /** Settles when the stored accounts are known, or when it is clear that no mailbox opens. */
  const waitForHydration = async (): Promise<void> => {
    if (!context.hydration) await sessionRestore.promise
    await (context.hydration?.promise ?? lastTurn)
  }
  /** Settles when the mailbox of the signed-in user is open, or when it is clear that none opens. */
  const waitForOpening = async (): Promise<void> => {
    await expectedOpening
    await waitForHydration()
    await lastTurn
  }
  const opsQueueSummary = (): OpsQueueSummary =>
    context.opsService?.getQueueSummary() ?? { pending: 0, dead: 0 }

  return {
    /** For callers that use an operation directly. */
    context,
    controlPlane: createMailControlPlane(context),

    ...bindContext(context, {
      listKnownAccounts,
      getAccountEmail,
      requireAccountEmail,
      getAccountPlatform,
      isAccountKnown,
      getAccountSelfEmails,
      getInboxFolderId: _resolveInboxFolderId,
      registerAccounts,
      refreshAccountsFromServer,
      registerBoundAccountsAndRefresh,
      hadAnyAccount,

      setActiveFolder,
      updateFolderManual,
      reconcileViewport,
      refreshDraftsFolders,
      listActiveFolderReadOps,
      getLocalEmailById,

      getNotificationMode,
      getNotificationBadgeMode,
      isEnhancedNotificationsEnabled,
      resolveNotificationDelivery,
      notifyClassifiedMailArrived,
      listNotificationEmails,

      getCacheDir,
      getDbSizeBytes,
    }),

    get currentUserId(): string | null {
      return context.userId
    },

    /** The sync manager. Every opening builds a new one. */
    get syncManager(): SyncManager | null {
      return context.syncManager
    },

    get emailCache(): EmailCache | null {
      return context.cache
    },

    /** False while the mailbox still opens, and from the moment it begins to close. */
    isOpen: (): boolean => context.userId !== null && context.scheduler !== null,

    openForUser: (userId: string): Promise<void> => inTurn(() => openMailbox(context, userId)),
    reopenForUser: (userId: string): Promise<void> => inTurn(() => reopenMailbox(context, userId)),
    close: (closeOptions?: CloseOptions): Promise<void> => inTurn(() => closeMailbox(context, closeOptions)),
    closeForQuit: (): Promise<void> =>
      inTurn(async () => {
        await context.opsService?.finishForQuit()
        await closeMailbox(context)
      }),
    clearLocalCache: (): Promise<void> => inTurn(() => clearLocalCache(context)),

    /** Called at the start of the application when it has looked for a session, whether it has found one or not. */
    markSessionRestoreComplete: (): void => sessionRestore.resolve(),
    waitForHydration,

    /**
     * Announces an opening, because somebody has signed in. `begun` settles when `openForUser` has been called, or will
     * not be.
     */
    expectOpening(begun: Promise<void>): void {
      expectedOpening = Promise.allSettled([begun])
    },
    waitForOpening,

    /** Sets what is called for each new sync manager, before anything can reach it. */
    setOnSyncManagerReady(hook: () => void): void {
      context.onSyncManagerReady = hook
    },

    /**
     * Sets the listener that gets the old and the new ids after each confirmed move of IMAP mail. Replaces the earlier
     * listener.
     */
    setOnImapMessagesMoved(listener: (moves: readonly ImapMessageMove[]) => void): void {
      context.onImapMessagesMoved = listener
    },

    /**
     * Sets the listener that is called when a server has refused a change by which a to-do was done. It gets the to-do
     * and the time of the change.
     */
    setOnTodoChangeRefused(listener: (todoId: string, changedAtMs: number) => void): void {
      context.onTodoChangeRefused = listener
    },

    /**
     * Sets who decides when the user is told of refused changes. Without a holder, that is at once, whether a window
     * listens or not.
     */
    setNoticeHolder(holder: (tell: () => void) => void): void {
      context.holdNotice = holder
    },

    getAccountCount: (): number => context.accounts.size,

    /** Ends a bind with the link that the browser has opened. That link may have started the application. */
    async completeBindFlow(answer: BindAnswer): Promise<BindOutcome> {
      await waitForOpening()
      return completeBindFlow(context, answer)
    },

    /** Sets the listener for the outcomes that the status poll brings in place of a link. */
    setOauthBindSettle(handler: (outcome: BindOutcome) => void): void {
      adding.oauthBindSettle = handler
    },

    pokeBindStatusPoll: (): void => adding.bindPoller.poke(),

    /** Ends an attempt, or without an id whichever runs. Returns whether it still ran. */
    settleAddAccountAttempt(attemptId: number | undefined): boolean {
      adding.returnedAttempts.add(attemptId ?? null)
      return adding.attempt.settle({ attemptId }) !== null
    },

    wasAddAccountFunnelClosed: (attemptId: number | undefined): boolean =>
      adding.funnelClosedAttempts.has(attemptId),
    hasAddAccountLanded: (attemptId: number | undefined): boolean => adding.landedAttempts.has(attemptId),
    wasAddAccountAbandoned: (attemptId: number | undefined): boolean => wasAbandoned(adding, attemptId),

    onNotificationDeliveries(listener: (deliveries: readonly NotificationDelivery[]) => unknown): () => void {
      const { notificationEvents } = context
      notificationEvents.on('notificationDeliveries', listener)
      return () => void notificationEvents.off('notificationDeliveries', listener)
    },

    /** Calls the listener when the settings have changed, or the server's verdict on some mail. */
    onNotificationStateChanged(listener: () => void): () => void {
      const { notificationEvents } = context
      notificationEvents.on('notificationStateChanged', listener)
      return () => void notificationEvents.off('notificationStateChanged', listener)
    },

    /** Counts what the icon's badge shows, once the stored accounts are known. */
    async countNotificationBadge(): Promise<number> {
      await waitForHydration()
      return countNotificationBadge(context)
    },

    /** Called when the computer wakes from sleep. */
    catchUpWithServers(): void {
      context.api.failDraftSaves()
      catchUpWithServers(context)
    },

    setSchedulerMode(mode: SchedulerMode): void {
      context.scheduler?.setMode(mode)
    },

    /** True also while the network is in doubt. */
    isOnline: (): boolean => !context.opsService?.isOffline(),

    opsQueueSummary,
    getOpsQueueDepth: (): number => opsQueueSummary().pending,

    /** Sends what the user could still undo, and returns how many changes that were. Never fails. */
    async flushHeldOps(): Promise<number> {
      await lastTurn
      return (await context.opsService?.flushHeldOps()) ?? 0
    },

    /**
     * Must be called while the session still holds: a closed mailbox ignores the answer, and what it has uploaded would
     * come back as a copy.
     */
    async finishForSignOut(confirmUnsentMail: () => Promise<boolean>): Promise<boolean> {
      await lastTurn
      await context.storeDrafts?.('sign_out')
      return (await context.opsService?.finishForSignOut(confirmUnsentMail)) ?? true
    },

    /** Writes all changes into the database file, so that a copy of that file alone is complete. */
    async checkpointActiveCache(): Promise<void> {
      await context.storage?.checkpoint()
    },
  }
}

const installApiHandlers = (mailbox: MailboxContext): void => {
  const { api } = mailbox
  api.setFolderIdResolver((accountId, folderId) => _resolveCanonicalFolderId(mailbox, accountId, folderId))
  api.setNeedsReauthHandler((accountId, reason) => _onSyncNeedsReauth(mailbox, accountId, reason))
  api.setFolderIdRejectedHandler((accountId, folderId, code) =>
    _onSyncFolderIdRejected(mailbox, accountId, folderId, code),
  )
  api.setImapProfileResolver(accountId => mailbox.accounts.get(accountId)?.imapSmtpProfile ?? null)
  api.setSenderNameResolver(accountId => {
    const account = mailbox.accounts.get(accountId)
    return account ? identityDisplayName(null, true, account) : ''
  })
  api.setPartResolver(part => {
    const { opsService: ops } = mailbox
    if (!ops) return part
    const messageId = ops.movedIds.resolve(ops.resolveEmailId(part.messageId))
    return { messageId, attachmentId: ops.fileIds.resolve(part.attachmentId) }
  })
}
