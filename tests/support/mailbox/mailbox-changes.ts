/*
 * Builds inputs for the operation queue from a backend mailbox, which supplies the account. The
 * fields in `more` come last and so replace the defaults.
 */
import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import type { OpApply, OpType } from '#shared/types/op-kinds.ts'
import type { EnqueueInput } from '#shared/types/op-queue.ts'
import { composeData } from '../compose-data.ts'
import { change } from '../queue/open-op-queue.ts'

/** Delivers a message and creates a change of it, unless `more` names another message. */
export const changeIn = <Type extends OpType>(
  mailbox: Mailbox,
  opType: Type,
  apply: OpApply[Type],
  more: Partial<EnqueueInput> = {},
): EnqueueInput =>
  change(opType, apply, { accountId: mailbox.accountId, emailId: mailbox.deliver().id, ...more })

/**
 * A send belongs to no existing message, so `emailId` is null and nothing is delivered. Each call
 * uses the same `clientSendId`, `intent`.
 */
export const sendFrom = ({ accountId, owner }: Mailbox, more: Partial<EnqueueInput> = {}): EnqueueInput =>
  change(
    'send',
    { composeData: composeData({ accountId, accountEmail: owner.address, clientSendId: 'intent' }) },
    { accountId, emailId: null, ...more },
  )
