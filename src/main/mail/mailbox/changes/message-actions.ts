// Changes of one message, through the queue.

import type { RemovalReceipt, UndoneMove } from '#shared/types/mail-changes.ts'
import type { ArchiveInput, MoveInput } from '../../ops/actions/message-actions.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _requireOps } from '../require-ops.ts'
import { listRemainingMail } from './remaining-mail.ts'

export const archiveViaOps = async (mailbox: MailboxContext, input: ArchiveInput): Promise<RemovalReceipt> =>
  _requireOps(mailbox).archive(input)

export const moveToFolderViaOps = async (
  mailbox: MailboxContext,
  { isUndo, ...move }: MoveInput & UndoneMove,
): Promise<void> => {
  const place = { ...move, folderId: move.sourceFolder }
  const mayMove = !isUndo || (await listRemainingMail(mailbox, [place], move.targetFolderId)).length > 0
  if (mayMove) await _requireOps(mailbox).move(move)
}
