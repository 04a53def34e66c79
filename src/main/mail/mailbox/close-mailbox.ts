// Closes the mailbox, whatever an opening has built so far: first what produces work, last the database under it.

import { resetAuthFailureState } from '#main/mail-api/direct/auth-failure-gate.ts'
import { _resetFolderIdGateState } from '#main/mail-api/gates/folder-id-gate.ts'
import { resetMessageGoneGate } from '#main/mail-api/gates/message-gone-gate.ts'
import { abandonAttempts } from './accounts/adding/adding-state.ts'
import { _resetMailboxHintState, _runMailboxHintStep } from './accounts/hints/mailbox-hints.ts'
import { createSessionState, type MailboxContext } from './mailbox-context.ts'
import { stopObservingNetwork } from './network-signals.ts'
import { _clearSilentRefreshSlots } from './reading/silent-refresh.ts'
import { resetUnreadState } from './unread/unread-state.ts'

export type CloseOptions = Readonly<{
  /** When false, those who wait for the stored accounts go on waiting for the opening that follows. */
  releaseHydration?: boolean
}>

export const closeMailbox = async (
  mailbox: MailboxContext,
  { releaseHydration = true }: CloseOptions = {},
): Promise<void> => {
  await stopMailboxWork(mailbox)
  await closeDatabase(mailbox)
  mailbox.accounts = new Map()
  if (releaseHydration) {
    mailbox.hydration?.resolve()
    mailbox.hydration = null
  }
  mailbox.api.clearAccountOrderCache()
  mailbox.api.clearEncryptedDorovId()
  resetAuthFailureState()
  resetMessageGoneGate()
  _resetFolderIdGateState()
}

/** Ends everything but the database, which stays open. */
export const stopMailboxWork = async (mailbox: MailboxContext): Promise<void> => {
  endSession(mailbox)
  mailbox.storage?.setOnEmailsWritten(undefined)
  stopObservingNetwork()
  mailbox.scheduler?.stop()
  // All three stop at the same time: one that waited for another to end would go on asking the server, soon with the
  // next user's session.
  await Promise.all([
    mailbox.bodyPrefetchWorker?.stop(),
    mailbox.longPollService?.stop(),
    mailbox.opsService?.stop(),
  ])
  mailbox.bodyPrefetchWorker = null
  mailbox.longPollService = null
  mailbox.opsService = null
  mailbox.scheduler = null
  mailbox.reconcileService?.dispose()
  mailbox.reconcileService = null
  mailbox.viewportReconciler = null
  mailbox.syncManager?.destroy()
  mailbox.syncManager = null
  mailbox.cache?.clear()
  mailbox.cache = null
}

/** Forgets what belongs to this opening. Synchronous, so no other operation sees half of it. */
const endSession = (mailbox: MailboxContext): void => {
  for (const gate of mailbox.snoozedProbeGates.values()) gate.reset()
  Object.assign(mailbox, createSessionState())
  _runMailboxHintStep(mailbox, 'reset', () => _resetMailboxHintState(mailbox))
  mailbox.accountsRefreshGeneration++
  mailbox.unreadCountRefreshGeneration++
  mailbox.unreadCorrections.reset()
  resetUnreadState(mailbox.unread)
  mailbox.notificationState.clear()
  abandonAttempts(mailbox.adding)
  mailbox.closing.abort()
  mailbox.emptyFolderRefetchTimer.cancel()
  _clearSilentRefreshSlots(mailbox.silentRefreshes)
  clearTimeout(mailbox.startupCleanupTimer)
  mailbox.startupCleanupTimer = undefined
}

const closeDatabase = async (mailbox: MailboxContext): Promise<void> => {
  const warn = (failure: string) => (error: unknown) => mailbox.log.warn(failure, { reason: error })
  await mailbox.storage?.close().catch(warn('storage close failed'))
  mailbox.storage = null
  mailbox.calendarStorage = null
  await mailbox.dbWorker?.terminate().catch(warn('DB worker terminate failed'))
  mailbox.dbWorker = null
  mailbox.opQueueStorage = null
  mailbox.segmentStore = null
}
