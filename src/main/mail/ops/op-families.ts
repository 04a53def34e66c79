// Which kinds of change, and which accounts, are treated alike.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { MERGE_GROUPS, type OpType } from '#shared/types/op-queue.ts'

export const THREAD_OP_TYPES: ReadonlySet<OpType> = new Set(['thread-move', 'thread-archive', 'thread-trash'])

/** These take one message out of its folder. */
export const FOLDER_OP_TYPES: ReadonlySet<OpType> = new Set(MERGE_GROUPS.move)

/** These can be undone by their ids. */
export const REMOVAL_OP_TYPES: ReadonlySet<OpType> = new Set([
  'archive',
  'delete-soft',
  'thread-archive',
  'thread-trash',
])

/** Whether mail lies in one folder and keeps its id when it moves. Gmail has labels, and IMAP gives a new id. */
export const hasStableMoveIds = (accountId: string): boolean =>
  providerKindFromAccountId(accountId) === 'outlook'

/** Whether a removal can still be undone once the server has made it. */
export const removalReversible = (accountId: string): boolean =>
  ['gmail', 'outlook'].includes(providerKindFromAccountId(accountId))
