// Connects the queue to the unread ledger. What is booked is the difference between a read before a write and one after
// it, so a write that changed nothing books nothing.

import type { UnreadCorrectionHooks, UnreadTarget } from '../../ops/cache-bridge.ts'
import { diffRawUnread, type RawUnreadRow } from '../../sync/unread-ledger/raw-unread.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _armUnreadDebtFollowUp } from './count-polls.ts'

type Measurement = Readonly<{ before: readonly RawUnreadRow[]; after: readonly RawUnreadRow[] }>

type TrackedWrite = Readonly<{
  target: UnreadTarget
  afterExtraIds?: readonly string[] | undefined
  write(): Promise<void>
  /** Gets null when one of the two reads has failed. */
  book(measurement: Measurement | null): void
}>

type RetiredRemoval = Parameters<UnreadCorrectionHooks['recordRetiredRemoval']>[0]

export const _buildUnreadCorrectionHooks = (mailbox: MailboxContext): UnreadCorrectionHooks => {
  const ledger = mailbox.unreadCorrections
  return {
    holdCommit: (opId, accountId) => ledger.holdCommit(opId, accountId),
    releaseCommit: opId => ledger.releaseCommit(opId),
    isCommitHeld: opId => ledger.isCommitHeld(opId),
    fenceRawWrite: write => fenceRawWrite(mailbox, write),
    recordRetiredRemoval: removal => recordRetiredRemoval(mailbox, removal),

    trackCommit: ({ opId, target, afterExtraIds, timing, commit, onCommitted }) =>
      trackWrite(mailbox, {
        target,
        afterExtraIds,
        write: commit,
        book(measurement) {
          const { before = [], after = [] } = measurement ?? {}
          const booked = ledger.recordCommit({
            opId,
            before,
            after,
            timing: measurement ? timing : undefined,
          })
          if (booked > 0) _armUnreadDebtFollowUp(mailbox)
          onCommitted?.({ rawChanged: diffRawUnread(before, after).length > 0, booked })
        },
      }),

    trackOptimisticWrite: ({ opId, target, write }) =>
      trackWrite(mailbox, {
        target,
        write,
        book(measurement) {
          if (!measurement) return
          ledger.recordOptimisticWrite({ opId, ...measurement })
          _armUnreadDebtFollowUp(mailbox)
        },
      }),

    settleRetiredRemoval(opId, outcome, timing) {
      ledger.settleRetiredRemoval(opId, outcome, timing)
      _armUnreadDebtFollowUp(mailbox)
    },

    recordUndoRestore({ opId, delta }) {
      if (ledger.recordOptimisticWrite({ opId, before: [], after: delta }) > 0)
        _armUnreadDebtFollowUp(mailbox)
    },
  }
}

/**
 * Runs one write at a time, in the order of the calls; one that starts inside another waits for ever. There is no
 * time-out, because an undo that gave up waiting could file its messages back twice.
 */
const fenceRawWrite = <Result>(mailbox: MailboxContext, write: () => Promise<Result>): Promise<Result> => {
  const isSameSession = captureSessionLease(mailbox)
  const written = mailbox.unread.rawWriteTail.then(async () => {
    assertLease(isSameSession)
    const endRawWrite = mailbox.unreadCorrections.beginRawWrite()
    try {
      return await write()
    } finally {
      endRawWrite()
    }
  })
  mailbox.unread.rawWriteTail = Promise.allSettled([written])
  return written
}

/** Measures a write and books it. When the write fails, what it has changed until then is booked all the same. */
const trackWrite = (
  mailbox: MailboxContext,
  { target, afterExtraIds = [], write, book }: TrackedWrite,
): Promise<void> => {
  const isSameSession = captureSessionLease(mailbox)
  return fenceRawWrite(mailbox, async () => {
    const before = await readRawUnread(mailbox, target)
    try {
      await write()
    } finally {
      // The conversation is not looked up again: a member that has arrived meanwhile is not this write's doing.
      const emailIds = [...(before?.emailIds ?? []), ...afterExtraIds]
      const after = before && (await readRawUnread(mailbox, { ...target, emailIds, threadId: null }))
      if (isSameSession()) book(before && after && { before: before.rows, after: after.rows })
    }
  })
}

const recordRetiredRemoval = async (mailbox: MailboxContext, removal: RetiredRemoval): Promise<void> => {
  const { removalOpId, sourceFolderId, targetFolderIds, reverses } = removal
  const ledger = mailbox.unreadCorrections
  const isSameSession = captureSessionLease(mailbox)
  const reads = await Promise.all(reverses.map(({ target }) => readRawUnread(mailbox, target)))
  if (!isSameSession() || reads.includes(null)) return

  let booked = 0
  for (const [index, { opId: reverseOpId, target }] of reverses.entries()) {
    const source = reads[index]?.rows.find(
      ({ accountId, folderId }) => accountId === target.accountId && folderId === sourceFolderId,
    )
    if (!source) continue
    const { accountId, folderId, unread } = source
    booked += ledger.recordRetiredRemoval({
      accountId,
      removalOpId,
      reverseOpId,
      sourceFolderId: folderId,
      targetFolderIds,
      unread,
    })
  }
  ledger.forgetEarlySettle(removalOpId)
  if (booked > 0) _armUnreadDebtFollowUp(mailbox)
}

const readRawUnread = async ({ storage, log }: MailboxContext, target: UnreadTarget) => {
  try {
    return (await storage?.rawUnreadMembership(target)) ?? null
  } catch (error) {
    log.warn('raw unread read failed', { accountId: target.accountId, reason: error })
    return null
  }
}
