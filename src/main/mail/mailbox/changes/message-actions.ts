// Changes one message, through the queue.

import type { RemovalReceipt, UndoneMove } from '#shared/types/mail-changes.ts'
import type { ArchiveInput, MoveInput } from '../../ops/actions/message-actions.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _requireOps } from '../require-ops.ts'
import { listMovedMail, listRemainingMail } from './remaining-mail.ts'

export const archiveViaOps = async (mailbox: MailboxContext, input: ArchiveInput): Promise<RemovalReceipt> =>
  _requireOps(mailbox).archive(input)

/** Moves a message. Returns false when an undo finds nothing to bring back. */
export const moveToFolderViaOps = async (
  mailbox: MailboxContext,
  { isUndo, ...move }: MoveInput & UndoneMove,
): Promise<boolean> => {
  // An undo names the folder that the message was first taken to as its source, and the one it
  // goes back to as its target.
  if (isUndo) {
    const moved = await listMovedMail(
      mailbox,
      [{ ...move, folderId: move.sourceFolder }],
      move.targetFolderId,
    )
    // Nothing is left to move, because the cancelled move or an earlier return has already put the
    // message back, so this counts as success.
    if (moved.length === 0) return true
    // A message that was deleted, snoozed or filed elsewhere since then stays put, and the caller
    // learns that with false.
    if ((await listRemainingMail(mailbox, moved, move.targetFolderId)).length === 0) return false
  }
  await _requireOps(mailbox).move(move)
  return true
}
