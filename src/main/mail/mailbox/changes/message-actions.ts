// Changes of one message, through the queue.

import type { RemovalReceipt } from '#shared/types/mail-changes.ts'
import type { ArchiveInput, MoveInput } from '../../ops/actions/message-actions.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _requireOps } from '../require-ops.ts'

export const archiveViaOps = async (mailbox: MailboxContext, input: ArchiveInput): Promise<RemovalReceipt> =>
  _requireOps(mailbox).archive(input)

export const moveToFolderViaOps = async (mailbox: MailboxContext, input: MoveInput): Promise<void> =>
  _requireOps(mailbox).move(input)
