import type { MailboxContext } from '../mailbox-context.ts'

/** Compares the folder's newest mail with the server in the background. */
export const reconcileNewestSegment = (
  { reconcileService, log }: MailboxContext,
  accountId: string,
  folderId: string,
): void =>
  void reconcileService
    ?.scheduleSegmentReconcile(accountId, folderId, 0)
    .catch(error => log.debug('segment reconcile failed', { accountId, folderId, reason: error }))
