// Builds everything that serves one user's mail. Nothing here waits for the network.

import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import { isSnoozeEnabledSync, warmSnoozeGate } from '#shared/mail/snooze.ts'
import { repeatWhileAsked } from '#shared/repeat-while-asked.ts'
import { OP_KINDS } from '#shared/types/op-kinds.ts'
import type { OpsDrainSuccess, OpsDrainSummary } from '#shared/types/op-queue.ts'
import {
  createCalendarStorageProxy,
  createOpQueueStorageProxy,
  createSegmentStoreProxy,
  createSqliteStorageProxy,
  type OpQueueStorageProxy,
  type SqliteStorageProxy,
} from '../database/store-proxies.ts'
import { DbWorkerClient } from '../database/worker-client.ts'
import { findTargetKey } from '../ops/commit/commit-targets.ts'
import { createOpsService } from '../ops/ops-service.ts'
import { createEmailCache } from '../sync/cache/email-cache.ts'
import { LongPollService } from '../sync/live/long-poll.ts'
import { MailScheduler } from '../sync/live/mail-scheduler.ts'
import { RateLimitGate } from '../sync/rate-limit-gate.ts'
import { createSyncManager, type SyncManager } from '../sync/sync-manager.ts'
import type { UpdateFolderOptions } from '../sync/sync-types.ts'
import { _hydrateAccountsFromStorage } from './accounts/hydration.ts'
import { needsAttention } from './accounts/lookups.ts'
import { refreshAccountsFromServer } from './accounts/refresh.ts'
import { registerAccounts } from './accounts/registry.ts'
import { healSnoozeIfDisabled } from './accounts/snooze-heal.ts'
import { _buildOpsCacheBridge } from './cache-bridge/ops-cache-bridge.ts'
import { closeMailbox } from './close-mailbox.ts'
import { promotePendingDraftsOnStartup } from './drafts/pending-drafts.ts'
import { presentEmailId } from './drafts/present-email-id.ts'
import { followDraftSavedElsewhere } from './drafts/saved-elsewhere.ts'
import { keepUnsavedText } from './drafts/unsaved-text.ts'
import { findFolderIdByKey } from './folder-lookups.ts'
import type { MailboxContext } from './mailbox-context.ts'
import {
  catchUpWithServers,
  createReturnWatch,
  createServerWatch,
  observeNetwork,
  reportPollResult,
} from './network-signals.ts'
import { _applyNotificationSnapshot } from './notifications/deliveries.ts'
import { rememberNotificationSettings } from './notifications/settings.ts'
import { _startSendTimeoutSweep } from './sending/give-up-sweep.ts'
import { _handleSendConfirmCandidates } from './sending/send-confirmation.ts'
import { loadUnsettledCancels } from './sending/unsettled-cancels.ts'
import { takeSentCopiesBack } from './sent-copies-aside.ts'
import { warmSignatureCache } from './signatures.ts'
import { startBodyPrefetch } from './start-prefetch.ts'
import { startRepair } from './start-repair.ts'
import { _dispatchLongPollSignal } from './stream-dispatch.ts'
import { _listAccountInboxKeysForTick, _reconcileLongPollHealth } from './stream-health.ts'
import { _wireSyncManagerEvents } from './sync-events.ts'
import { _emitAccountEmails, _emitEmailRemoved } from './window-events.ts'

/** When the first clean-up runs. Its own interval is a day, which few runs of the application last. */
const STARTUP_CLEANUP_DELAY_MS = 5 * 60_000

const REFUSAL_WINDOW_MS = 10 * 60_000
const LISTS_AFTER_REFUSALS = 5

/** Opens the mailbox, and closes that of another user first. After a failure nothing is left open. */
export const openMailbox = async (mailbox: MailboxContext, userId: string): Promise<void> => {
  if (mailbox.userId === userId) return
  if (mailbox.userId !== null) await closeMailbox(mailbox, { releaseHydration: false })
  try {
    await buildMailbox(mailbox, userId)
  } catch (error) {
    await closeMailbox(mailbox)
    throw error
  }
  mailbox.log.info('opened', { userId, accounts: mailbox.accounts.size })
}

/** Opens the mailbox again after the database was lost, or could not be opened. The user is still signed in. */
export const reopenMailbox = async (mailbox: MailboxContext, userId: string): Promise<void> => {
  // The windows ask the server for this setting only once for each user.
  const { unifiedCategoriesEnabled } = mailbox
  if (mailbox.userId !== null) await closeMailbox(mailbox)
  try {
    await openMailbox(mailbox, userId)
  } finally {
    // Restored also after a failure, because the next try takes the setting from here.
    mailbox.unifiedCategoriesEnabled = unifiedCategoriesEnabled
    // Sent last: the windows answer it by listing the accounts, which needs the new mailbox.
    mailbox.sendToRenderers('mail', 'onAccountsChanged', undefined)
  }
}

const buildMailbox = async (mailbox: MailboxContext, userId: string): Promise<void> => {
  const hydration = Promise.withResolvers<void>()
  mailbox.userId = userId
  mailbox.returnedAt = mailbox.now()
  mailbox.hydration = hydration
  mailbox.closing = new AbortController()
  mailbox.unreadCorrections.reset()
  mailbox.rateLimitGate = createRateLimitGate(mailbox)

  const { storage, opQueueStorage, segmentStore } = await openDatabase(mailbox, userId)
  await takeSentCopiesBack(mailbox, userId, storage)
  await loadUnsettledCancels(mailbox, userId)
  await _hydrateAccountsFromStorage(mailbox)
  hydration.resolve()

  // Its listeners must be there before the stream and the scheduler start, because new mail is announced only once.
  const syncManager = await startSyncManager(mailbox, storage)
  await promotePendingDraftsOnStartup(mailbox).catch(error =>
    mailbox.log.warn('promotePendingDraftsOnStartup failed', { reason: error }),
  )
  await startQueue(mailbox, opQueueStorage, syncManager)
  void loadImapArrivals(mailbox, opQueueStorage, syncManager)
  startRepair(mailbox, { storage, segmentStore, syncManager })
  const scheduler = createScheduler(mailbox)
  mailbox.scheduler = scheduler
  rememberNotificationSettings(mailbox, userId)
  mailbox.notificationState.subscribe(() => mailbox.notificationEvents.emit('notificationStateChanged'))
  mailbox.longPollService = createLongPoll(mailbox, storage)
  observeNetwork(mailbox)

  // Registers the stored accounts. Without a network no list comes from the server, and the queue would have no
  // workers.
  registerAccounts(mailbox, [...mailbox.accounts.values()])
  scheduler.start()
  startBodyPrefetch(mailbox, storage)
  _startSendTimeoutSweep(mailbox)

  void refreshAccountsFromServer(mailbox, { reason: 'open' })
  void healSnoozeIfDisabled(mailbox)
  void warmSignatureCache(mailbox)
  mailbox.startupCleanupTimer = setTimeout(
    () => scheduler.fireTaskNow('cache-cleanup'),
    STARTUP_CLEANUP_DELAY_MS,
  ).unref()
}

const createRateLimitGate = ({ closing, now, elapsedMs, sendToRenderers }: MailboxContext): RateLimitGate => {
  const gate = new RateLimitGate({ now, elapsedMs })
  const unsubscribe = gate.onProviderHealthChange(() =>
    sendToRenderers('mail', 'onProviderHealthChanged', gate.providerHealthSnapshot()),
  )
  closing.signal.addEventListener('abort', unsubscribe)
  return gate
}

const openDatabase = async (mailbox: MailboxContext, userId: string) => {
  const dbWorker = new DbWorkerClient(mailbox.getDatabaseOptions())
  const stores = {
    storage: createSqliteStorageProxy(dbWorker),
    opQueueStorage: createOpQueueStorageProxy(dbWorker),
    segmentStore: createSegmentStoreProxy(dbWorker),
    calendarStorage: createCalendarStorageProxy(dbWorker),
  }
  Object.assign(mailbox, { dbWorker }, stores)
  dbWorker.onReopened(() => {
    void sendSnoozeSetting(mailbox, stores.storage)
    return mailbox.opsService?.recoverAfterRestart()
  })
  const { signal } = mailbox.closing
  dbWorker.onLost(() => {
    if (!signal.aborted) mailbox.onDatabaseLost?.(userId)
  })
  await stores.storage.open(userId)
  void sendSnoozeSetting(mailbox, stores.storage)
  return stores
}

/**
 * Tells the database whether the user has snooze. The answer may take a request; until it is there, a new thread takes
 * snooze as on.
 */
const sendSnoozeSetting = async ({ log }: MailboxContext, storage: SqliteStorageProxy): Promise<void> => {
  await warmSnoozeGate()
  if (!storage.isOpen) return
  await storage
    .setSnoozeEnabled(isSnoozeEnabledSync())
    .catch(error => log.warn('setSnoozeEnabled failed', { reason: error }))
}

const startSyncManager = async (
  mailbox: MailboxContext,
  storage: SqliteStorageProxy,
): Promise<SyncManager> => {
  const { api, now, rateLimitGate, sendToRenderers } = mailbox
  const cache = createEmailCache({ storage, now })
  const getActiveFolder = () => mailbox.scheduler?.getActiveFolder() ?? null
  const syncManager = createSyncManager({
    storage,
    cache,
    emailApi: api,
    rateLimitGate,
    getActiveFolder,
    now,
  })
  mailbox.cache = cache
  mailbox.syncManager = syncManager
  syncManager.installHook('beforeDeletion', (...message) => keepUnsavedText(mailbox, ...message))
  syncManager.installHook('onEmailRemovedNotify', async (emailId, accountId, draft) => {
    // Gmail gives a draft another message at each save, and can report that before it answers the save.
    await mailbox.opsService?.waitForDraftUploads(emailId)
    if (presentEmailId(mailbox, emailId) !== emailId) return
    if (!draft || !(await followDraftSavedElsewhere(mailbox, draft)))
      _emitEmailRemoved(mailbox, accountId, emailId)
  })
  syncManager.installHook('onEmailUnmappedNotify', (emailId, accountId, folderId) =>
    sendToRenderers('mail', 'onEmailUnmappedFromFolder', { accountId, folderId, emailId }),
  )
  syncManager.installHook('onSendConfirmCandidates', candidates =>
    _handleSendConfirmCandidates(mailbox, candidates),
  )
  await syncManager.hydrate()
  _wireSyncManagerEvents(mailbox)
  syncManager.on('folderSyncCompleted', createServerWatch(mailbox))
  syncManager.on('folderVanished', () => refreshAccountsFromServer(mailbox, { reason: 'folder-vanished' }))
  return syncManager
}

const startQueue = (
  mailbox: MailboxContext,
  opQueueStorage: OpQueueStorageProxy,
  syncManager: SyncManager,
): Promise<void> => {
  const { api, rateLimitGate, bootProbe, onBootTransportStall, isSendByDraftRevisionEnabled } = mailbox
  const queue = createOpsService()
  mailbox.opsService = queue
  // A request can outlast the stop of its queue, and another user may be signed in by then.
  const push: MailboxContext['sendToRenderers'] = (namespace, name, payload) => {
    if (mailbox.opsService === queue) mailbox.sendToRenderers(namespace, name, payload)
  }
  const watchReturn = createReturnWatch(mailbox)
  const listAfterRefusal = createRefusalWatch(mailbox)
  return queue.start({
    opQueueStorage,
    api,
    cache: _buildOpsCacheBridge(mailbox),
    rateLimitGate,
    bootProbe,
    onBootTransportStall(stallMs) {
      onBootTransportStall(stallMs)
      // The network did not count as lost while it was still coming up, so the watch below is not told that it has
      // returned.
      if (mailbox.opsService === queue && !queue.isOffline()) catchUpWithServers(mailbox)
    },
    isSendByDraftRevisionEnabled,
    installSyncHooks(hooks) {
      const uninstallers = [
        syncManager.installHook('onEmailHardDeleted', hooks.onEmailHardDeleted),
        syncManager.installHook('beforeFeedNews', hooks.beforeFeedNews),
      ]
      return () => {
        for (const uninstall of uninstallers) uninstall()
      }
    },
    onQueueChanged: summary => push('mail', 'onOpsQueueChanged', summary),
    onDrainSummary(summary) {
      // The notice waits for a window: the queue starts earlier, and nothing else tells the user that a change was
      // refused.
      mailbox.holdNotice(() => push('mail', 'onOpsDrainErrors', summary))
      if (mailbox.opsService === queue && hasRefusedImapMove(summary))
        void refreshAccountsFromServer(mailbox, { force: true, reason: 'folder-vanished' })
    },
    onDrainSuccess(success) {
      // Held as well, so that a success comes after the failure that it may withdraw.
      mailbox.holdNotice(() => push('mail', 'onOpsDrainSuccess', success))
      if (mailbox.opsService === queue && hasCreatedImapFolder(mailbox, success))
        void refreshAccountsFromServer(mailbox, { force: true, reason: 'folder-made' })
    },
    onDraftSyncState: state => push('mail', 'onDraftSyncState', state),
    onReauthNeeded(notice) {
      push('mail', 'onOpsReauthNeeded', notice)
      if (mailbox.opsService === queue) listAfterRefusal()
    },
    onReductionMerged: hint => push('mail', 'onOpsReductionMerged', hint),
    onNetworkStateChanged(state) {
      push('mail', 'onOpsNetworkStateChanged', { state })
      if (mailbox.opsService === queue) watchReturn(state)
    },
  })
}

/**
 * Notes the IMAP mail that the user had moved before this start, because another device may have moved it on. There can
 * be thousands of messages, so the opening does not wait.
 */
const loadImapArrivals = async (
  { log }: MailboxContext,
  opQueueStorage: OpQueueStorageProxy,
  { context }: SyncManager,
): Promise<void> => {
  try {
    for (const { emailId, ...folder } of await opQueueStorage.listMovedPlaces())
      context.imapArrivals.set(emailId, folder)
  } catch (error) {
    log.warn('listMovedPlaces failed', { reason: error })
  }
}

/**
 * Creates a listener that lists the accounts after a refusal, because the changes of a refused account wait for such a
 * list. After a single refusal the account is often well, and nobody is asked to sign in. An account that is refused
 * again and again waits for the regular lists.
 */
const createRefusalWatch = (mailbox: MailboxContext): (() => void) => {
  let listedAt: readonly number[] = []
  // Many changes can be refused in the same moment.
  return repeatWhileAsked(async () => {
    const now = mailbox.elapsedMs()
    listedAt = listedAt.filter(time => now - time < REFUSAL_WINDOW_MS)
    if (listedAt.length >= LISTS_AFTER_REFUSALS) return
    listedAt = [...listedAt, now]
    await refreshAccountsFromServer(mailbox, { force: true, reason: 'needs_reauth' })
  })
}

/**
 * Whether a move into an IMAP folder was refused. Another device may have renamed or deleted that folder, and the UI
 * would go on offering it.
 */
const hasRefusedImapMove = ({ accountId, groups }: OpsDrainSummary): boolean =>
  isImapAccountId(accountId) && groups.some(({ opType }) => OP_KINDS[opType].target === 'chosen')

/**
 * Whether a change has created an IMAP folder that no list shows yet. The first archived or reported message would lie
 * in a folder that nobody sees.
 */
const hasCreatedImapFolder = (mailbox: MailboxContext, { accountId, groups }: OpsDrainSuccess): boolean => {
  const isListed = (key: FolderKey) => findFolderIdByKey(mailbox, accountId, key) !== null
  const targets = groups.flatMap(({ opType }) => findTargetKey({ accountId, opType }) ?? [])
  return isImapAccountId(accountId) && isListed('inbox') && !targets.every(isListed)
}

const createScheduler = (mailbox: MailboxContext): MailScheduler =>
  new MailScheduler({
    now: mailbox.now,
    timers: mailbox.schedulerTimers,
    listAccountInboxKeys: () => _listAccountInboxKeysForTick(mailbox),
    isAccountHeldThisTick: accountId => mailbox.tickHeldAccountIds.has(accountId),
    localAccountIds: () => new Set(mailbox.accounts.keys().filter(mailbox.api.usesNativeMail)),
    updateFolder: (accountId, folderId, options) =>
      updateFolderOnSchedule(mailbox, accountId, folderId, options),
    refreshAccountsFromServer: () => refreshAccountsFromServer(mailbox, { reason: 'account-tree' }),
    reconcileSegments: () => reconcileUnlessOffline(mailbox),
    cleanup: () => cleanUpCache(mailbox),
  })

const updateFolderOnSchedule = async (
  mailbox: MailboxContext,
  accountId: string,
  folderId: string,
  options: UpdateFolderOptions,
): Promise<void> => {
  const { log, syncManager } = mailbox
  if (needsAttention(mailbox, accountId)) {
    log.debug('Scheduler sync skipped — account needs reauth', { accountId, folderId })
    return
  }
  await syncManager?.updateFolder(accountId, folderId, options)
}

/**
 * Compares the due segments, unless the network is away: one that fails counts as compared until its next turn, which
 * may be days away.
 */
const reconcileUnlessOffline = async ({ opsService, reconcileService }: MailboxContext): Promise<void> => {
  if (!opsService?.isOffline()) await reconcileService?.tick()
}

const cleanUpCache = async (mailbox: MailboxContext): Promise<void> => {
  const { syncManager, opsService } = mailbox
  const outcome = await syncManager?.cleanup({ isOffline: opsService?.isOffline() === true })
  if (!outcome?.deleted || mailbox.syncManager !== syncManager) return
  for (const accountId of mailbox.accounts.keys()) _emitAccountEmails(mailbox, accountId, null)
}

const createLongPoll = (mailbox: MailboxContext, storage: SqliteStorageProxy): LongPollService =>
  new LongPollService(
    {
      api: mailbox.api,
      storage,
      onSignal: (events, meta) => _dispatchLongPollSignal(mailbox, events, meta),
      onHealthEdge: () => _reconcileLongPollHealth(mailbox),
      onPollResult: result => reportPollResult(mailbox, result),
      onTrack: trackEvent,
      onNotifications: snapshot => _applyNotificationSnapshot(mailbox, snapshot),
    },
    mailbox.longPollOptions,
  )
