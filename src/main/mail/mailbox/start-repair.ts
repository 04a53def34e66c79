// Connects the repair of the cache to the mailbox.

import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { SegmentStoreProxy, SqliteStorageProxy } from '../database/store-proxies.ts'
import { ReconcileService } from '../sync/repair/reconcile-service.ts'
import { ViewportReconciler } from '../sync/repair/viewport-reconciler.ts'
import type { SyncManager } from '../sync/sync-manager.ts'
import { _resolveCanonicalFolderId } from './folder-ids.ts'
import type { MailboxLease } from './leases.ts'
import type { MailboxContext } from './mailbox-context.ts'
import { _emitAccountEmails } from './window-events.ts'

type Built = Readonly<{
  storage: SqliteStorageProxy
  segmentStore: SegmentStoreProxy
  syncManager: SyncManager
}>

/** Builds the two reconcilers. The first passes begin by themselves, and nobody waits for them. */
export const startRepair = (mailbox: MailboxContext, { storage, segmentStore, syncManager }: Built): void => {
  const { api, now, log } = mailbox
  const collaborators = { storage, emailApi: api, syncManager, logger: getLogger('main') }
  const service = new ReconcileService({
    ...collaborators,
    segmentStore,
    nowProvider: now,
    track: trackEvent,
    resolveCanonicalFolderId: (accountId, folderId) =>
      _resolveCanonicalFolderId(mailbox, accountId, folderId),
    onSegmentReconciled: ({ accountId, folderId }) => _emitAccountEmails(mailbox, accountId, folderId),
  })
  mailbox.reconcileService = service
  mailbox.viewportReconciler = new ViewportReconciler(collaborators)

  syncManager.on('bootstrapComplete', ({ accountId, folderId, oldestEmailDateMs }) =>
    service
      .onBootstrapComplete(accountId, folderId, oldestEmailDateMs)
      .catch(error => log.warn('onBootstrapComplete failed', { accountId, folderId, reason: error })),
  )
}

/**
 * Lets the repair cover a folder down to its oldest cached mail. Called after a page of the folder was stored. Never
 * fails: the next opening would make up for it.
 */
export const extendLadderToCache = async (
  { storage, reconcileService, log }: MailboxContext,
  accountId: string,
  folderId: string,
  isCurrent: MailboxLease,
): Promise<void> => {
  if (!storage || !reconcileService || !isCurrent()) return
  try {
    const oldestMs = await storage.getFolderCoverageOldest(accountId, folderId)
    if (isCurrent()) await reconcileService.onLoadmoreComplete(accountId, folderId, oldestMs)
  } catch (error) {
    log.warn('onLoadmoreComplete failed', { accountId, folderId, reason: error })
  }
}
