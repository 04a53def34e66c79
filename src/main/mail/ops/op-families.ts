// Sets of changes, and of accounts, that are treated alike.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { listOpTypes, movesMail, type OpType } from '#shared/types/op-kinds.ts'

export const THREAD_OP_TYPES: ReadonlySet<OpType> = new Set(
  listOpTypes(({ ofMessage }) => ofMessage !== undefined),
)

/** Changes that take one message out of its folder. */
export const FOLDER_OP_TYPES: ReadonlySet<OpType> = new Set(listOpTypes(({ sets }) => sets === 'folder'))

/** Changes that take a message or a conversation out of its folder. */
export const MOVING_OP_TYPES: ReadonlySet<OpType> = new Set(listOpTypes(movesMail))

/** Changes that can bring mail into the inbox, as an undo does. */
export const RETURN_OP_TYPES: ReadonlySet<OpType> = new Set(
  listOpTypes(({ target }) => target === 'chosen' || target === 'inbox'),
)

/** Changes that can be undone by their ids. */
export const REMOVAL_OP_TYPES: ReadonlySet<OpType> = new Set(listOpTypes(({ canUndo }) => canUndo === true))

/** Whether mail lies in one folder and keeps its id when it moves. Gmail has labels, and IMAP gives a new id. */
export const hasStableMoveIds = (accountId: string): boolean =>
  providerKindFromAccountId(accountId) === 'outlook'

/** Whether a removal can still be undone once the server has made it. */
export const removalReversible = (accountId: string): boolean =>
  ['gmail', 'outlook'].includes(providerKindFromAccountId(accountId))
