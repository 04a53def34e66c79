// The mail of whoever is signed in. One instance lives as long as the process, and is opened and closed for each user.
// Its operations lie in files by subject and share its state.

import { systemClock } from '#main/foundation/clock.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { identityDisplayName } from '#shared/mail/identities.ts'
import type { MailNotificationMode } from '#shared/mail/notification-modes.ts'
import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { ViewportCounts } from '#shared/types/mail-lists.ts'
import type { MailboxNotifications, MailDelivery, NotificationDelivery } from '#shared/types/notifications.ts'
import type { ActiveFolderRead, ImapMessageMove, OpsQueueSummary } from '#shared/types/op-queue.ts'
import { DefaultMailControlPlane } from '../mail-control-plane.ts'
import type { EmailCache } from '../sync/cache/email-cache.ts'
import { CoalescedRefresh } from '../sync/coalesced-refresh.ts'
import type { SchedulerMode } from '../sync/live/mail-scheduler.ts'
import { RateLimitGate } from '../sync/rate-limit-gate.ts'
import type { SyncManager } from '../sync/sync-manager.ts'
import { FolderUnreadCorrections } from '../sync/unread-corrections.ts'
import { createAddingState, wasAbandoned } from './accounts/adding/adding-state.ts'
import { _onAddAccountTimeout } from './accounts/adding/attempt-ends.ts'
import type { BindAnswer, BindOutcome, BoundAccounts } from './accounts/adding/bind-outcome.ts'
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
import { type AccountsRefreshOptions, refreshAccountsFromServer } from './accounts/refresh.ts'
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
import {
  countNotificationBadge,
  listNotificationEmails,
  type NotificationPage,
} from './notifications/badge-emails.ts'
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

export class MailService implements MailboxNotifications {
  /** For those who use an operation directly. */
  readonly context: MailboxContext
  readonly controlPlane: DefaultMailControlPlane
  readonly #sessionRestore = Promise.withResolvers<void>()
  /** The end of the latest opening, closing or clearing. Never rejects. */
  #lastTurn: Promise<unknown> = Promise.resolve()
  #expectedOpening: Promise<unknown> = Promise.resolve()

  constructor({ emailApi, ...options }: MailServiceOptions) {
    const unreadCorrections = new FolderUnreadCorrections({
      isExcludedFolder: (accountId, folderId) => isCountedFromCache(this.context, accountId, folderId),
      // No snapshot and no cache event stands behind the counts that have moved.
      onFused: () =>
        options.sendToRenderers('mail', 'onAccountsUpdated', { accounts: this.listKnownAccounts() }),
    })
    const unreadCountsRefresher = new CoalescedRefresh(
      () => _refreshUnreadCountsNow(this.context),
      UNREAD_COUNTS_MIN_INTERVAL_MS,
      options.now,
    )
    const log = taggedLog('[MailService]')
    const adding = createAddingState({
      api: emailApi,
      log,
      clock: options.addingSurroundings.clock ?? systemClock,
      onPendingChanged: provider => options.sendToRenderers('mail', 'onAddAccountPending', { provider }),
      onTimeout: (provider, accountId) => _onAddAccountTimeout(this.context, provider, accountId),
      onPolled: (attemptId, answer) => void _completeBindFromPoll(this.context, attemptId, answer),
    })
    this.context = createMailboxContext(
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
            void this.refreshAccountsFromServer({ force: true, reason: 'folders-empty-retry' }),
          enterFolder: (accountId, folderId) => this.setActiveFolder(accountId, folderId),
        },
      },
    )
    this.controlPlane = new DefaultMailControlPlane(this.context)
    installApiHandlers(this.context)
  }

  get currentUserId(): string | null {
    return this.context.userId
  }

  /** Every opening builds a new one. */
  get syncManager(): SyncManager | null {
    return this.context.syncManager
  }

  get emailCache(): EmailCache | null {
    return this.context.cache
  }

  /** False while it still opens, and from the moment it begins to close. */
  isOpen(): boolean {
    return this.context.userId !== null && this.context.scheduler !== null
  }

  openForUser(userId: string): Promise<void> {
    return this.#inTurn(() => openMailbox(this.context, userId))
  }

  reopenForUser(userId: string): Promise<void> {
    return this.#inTurn(() => reopenMailbox(this.context, userId))
  }

  close(options?: CloseOptions): Promise<void> {
    return this.#inTurn(() => closeMailbox(this.context, options))
  }

  closeForQuit(): Promise<void> {
    return this.#inTurn(async () => {
      await this.context.opsService?.finishForQuit()
      await closeMailbox(this.context)
    })
  }

  clearLocalCache(): Promise<void> {
    return this.#inTurn(() => clearLocalCache(this.context))
  }

  /** Whether the start of the application has found a session or not. */
  markSessionRestoreComplete(): void {
    this.#sessionRestore.resolve()
  }

  /** Settles when the stored accounts are known, or when it is clear that no mailbox opens. */
  async waitForHydration(): Promise<void> {
    if (!this.context.hydration) await this.#sessionRestore.promise
    await (this.context.hydration?.promise ?? this.#lastTurn)
  }

  /** Somebody has signed in. `begun` settles when `openForUser` has been called, or will not be. */
  expectOpening(begun: Promise<void>): void {
    this.#expectedOpening = Promise.allSettled([begun])
  }

  /** Settles when the mailbox of whoever is signed in is open, or when it is clear that none opens. */
  async waitForOpening(): Promise<void> {
    await this.#expectedOpening
    await this.waitForHydration()
    await this.#lastTurn
  }

  /** Called for each new sync manager, before anything can reach it. */
  setOnSyncManagerReady(hook: () => void): void {
    this.context.onSyncManagerReady = hook
  }

  /** Told the old and the new ids after each confirmed move of IMAP mail. Replaces the earlier listener. */
  setOnImapMessagesMoved(listener: (moves: readonly ImapMessageMove[]) => void): void {
    this.context.onImapMessagesMoved = listener
  }

  /** Told the to-do that was done with a change of its mail, and when, once a server has refused the change. */
  setOnTodoChangeRefused(listener: (todoId: string, changedAtMs: number) => void): void {
    this.context.onTodoChangeRefused = listener
  }

  listKnownAccounts(): readonly Account[] {
    return listKnownAccounts(this.context)
  }

  /** Decides when the user is told of refused changes. Without one, that is at once, whether a window listens or not. */
  setNoticeHolder(holder: (tell: () => void) => void): void {
    this.context.holdNotice = holder
  }

  getAccountCount(): number {
    return this.context.accounts.size
  }

  getAccountEmail(accountId: string): string | null {
    return getAccountEmail(this.context, accountId)
  }

  requireAccountEmail(accountId: string): string {
    return requireAccountEmail(this.context, accountId)
  }

  getAccountPlatform(accountId: string): string | null {
    return getAccountPlatform(this.context, accountId)
  }

  isAccountKnown(accountId: string): boolean {
    return isAccountKnown(this.context, accountId)
  }

  getAccountSelfEmails(accountId: string): readonly string[] {
    return getAccountSelfEmails(this.context, accountId)
  }

  getInboxFolderId(accountId: string): string {
    return _resolveInboxFolderId(this.context, accountId)
  }

  registerAccounts(accounts: readonly Account[]): void {
    registerAccounts(this.context, accounts)
  }

  refreshAccountsFromServer(options?: AccountsRefreshOptions): Promise<readonly Account[]> {
    return refreshAccountsFromServer(this.context, options)
  }

  /** Takes the link of a bind, which may have started the application. */
  async completeBindFlow(answer: BindAnswer): Promise<BindOutcome> {
    await this.waitForOpening()
    return completeBindFlow(this.context, answer)
  }

  /** Told the outcomes that the status poll brings in place of a link. */
  setOauthBindSettle(handler: (outcome: BindOutcome) => void): void {
    this.context.adding.oauthBindSettle = handler
  }

  pokeBindStatusPoll(): void {
    this.context.adding.bindPoller.poke()
  }

  /** Answers whether the attempt still ran. Without an id it ends whichever runs. */
  settleAddAccountAttempt(attemptId: number | undefined): boolean {
    const { attempt, returnedAttempts } = this.context.adding
    returnedAttempts.add(attemptId ?? null)
    return attempt.settle({ attemptId }) !== null
  }

  wasAddAccountFunnelClosed(attemptId: number | undefined): boolean {
    return this.context.adding.funnelClosedAttempts.has(attemptId)
  }

  hasAddAccountLanded(attemptId: number | undefined): boolean {
    return this.context.adding.landedAttempts.has(attemptId)
  }

  wasAddAccountAbandoned(attemptId: number | undefined): boolean {
    return wasAbandoned(this.context.adding, attemptId)
  }

  registerBoundAccountsAndRefresh(bound: BoundAccounts | undefined, reason: string): Promise<void> {
    return registerBoundAccountsAndRefresh(this.context, bound, reason)
  }

  setActiveFolder(accountId: string, folderId: string): void {
    setActiveFolder(this.context, accountId, folderId)
  }

  updateFolderManual(accountId: string, folderId: string): Promise<void> {
    return updateFolderManual(this.context, accountId, folderId)
  }

  reconcileViewport(
    accountId: string,
    folderId: string,
    fromDate: string,
    toDate: string,
  ): Promise<ViewportCounts> {
    return reconcileViewport(this.context, accountId, folderId, fromDate, toDate)
  }

  refreshDraftsFolders(): Promise<void> {
    return refreshDraftsFolders(this.context)
  }

  listActiveFolderReadOps(accountId: string): Promise<readonly ActiveFolderRead[]> {
    return listActiveFolderReadOps(this.context, accountId)
  }

  /** Without an account, the one for mailboxes that have none of their own. */
  getNotificationMode(accountId?: string): MailNotificationMode {
    return getNotificationMode(this.context, accountId)
  }

  isEnhancedNotificationsEnabled(): boolean {
    return isEnhancedNotificationsEnabled(this.context)
  }

  onNotificationDeliveries(listener: (deliveries: readonly NotificationDelivery[]) => unknown): () => void {
    const { notificationEvents } = this.context
    notificationEvents.on('notificationDeliveries', listener)
    return () => void notificationEvents.off('notificationDeliveries', listener)
  }

  /** The settings have changed, or what the server makes of some mail. */
  onNotificationStateChanged(listener: () => void): () => void {
    const { notificationEvents } = this.context
    notificationEvents.on('notificationStateChanged', listener)
    return () => void notificationEvents.off('notificationStateChanged', listener)
  }

  resolveNotificationDelivery(delivery: MailDelivery): EmailRow | null {
    return resolveNotificationDelivery(this.context, delivery)
  }

  notifyClassifiedMailArrived(accountId: string): void {
    notifyClassifiedMailArrived(this.context, accountId)
  }

  getLocalEmailById(emailId: string): Promise<EmailRow | null> {
    return getLocalEmailById(this.context, emailId)
  }

  listNotificationEmails(accountId: string, offset: number, sinceTs: number): Promise<NotificationPage> {
    return listNotificationEmails(this.context, accountId, offset, sinceTs)
  }

  getNotificationBadgeMode(): ReturnType<typeof getNotificationBadgeMode> {
    return getNotificationBadgeMode(this.context)
  }

  /** Waits for the stored accounts. */
  async countNotificationBadge(): Promise<number> {
    await this.waitForHydration()
    return countNotificationBadge(this.context)
  }

  hadAnyAccount(): Promise<boolean> {
    return hadAnyAccount(this.context)
  }

  /** After a sleep of the computer. */
  catchUpWithServers(): void {
    this.context.api.failDraftSaves()
    catchUpWithServers(this.context)
  }

  setSchedulerMode(mode: SchedulerMode): void {
    this.context.scheduler?.setMode(mode)
  }

  /** A network that is in doubt counts as there. */
  isOnline(): boolean {
    return !this.context.opsService?.isOffline()
  }

  opsQueueSummary(): OpsQueueSummary {
    return this.context.opsService?.getQueueSummary() ?? { pending: 0, dead: 0 }
  }

  getOpsQueueDepth(): number {
    return this.opsQueueSummary().pending
  }

  /** Sends what the user could still undo, and answers how much that was. Never fails. */
  async flushHeldOps(): Promise<number> {
    await this.#lastTurn
    return (await this.context.opsService?.flushHeldOps()) ?? 0
  }

  /** While the session still holds: a closed mailbox hears no answer, and what it has uploaded would come back as a copy. */
  async finishForSignOut(mayLeaveUnsentMail: () => Promise<boolean>): Promise<boolean> {
    await this.#lastTurn
    await this.context.storeDrafts?.('sign_out')
    return (await this.context.opsService?.finishForSignOut(mayLeaveUnsentMail)) ?? true
  }

  getCacheDir(): string | null {
    return getCacheDir(this.context)
  }

  /** Afterwards a copy of the database file alone is complete. */
  async checkpointActiveCache(): Promise<void> {
    await this.context.storage?.checkpoint()
  }

  getDbSizeBytes(): number {
    return getDbSizeBytes(this.context)
  }

  #inTurn(work: () => Promise<void>): Promise<void> {
    const turn = this.#lastTurn.then(work)
    this.#lastTurn = Promise.allSettled([turn])
    return turn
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
