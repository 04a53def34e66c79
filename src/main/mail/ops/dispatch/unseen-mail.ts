// A change that has waited, as for a network, meets mail that the user had not seen when they made it. The backend changes
// whole conversations and folders, and would take that along: an answer would be archived, or read, without anybody.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { messageOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber } from '#shared/read-fields.ts'
import type { OpType } from '#shared/types/op-queue.ts'
import { computeEmailFolders } from '../../sync/cache/email-folders.ts'
import { dispatchBatch } from './dispatch-batch.ts'
import type { Dispatch } from './dispatch-context.ts'
import { type DispatchResult, resultOfRow } from './dispatch-result.ts'

const UNSEEN_AFTER_MS = 60_000

const MESSAGE_OP_TYPES: Readonly<Partial<Record<OpType, OpType>>> = {
  'thread-move': 'move',
  'thread-archive': 'archive',
  'thread-trash': 'delete-soft',
}

/** Changes the members that the user has seen by themselves. Null when there are no others. */
export const changeSeenMembers = async (
  dispatch: Dispatch,
  threadId: string,
): Promise<DispatchResult | null> => {
  const { api, cache, op, payload, target } = dispatch
  const { accountId, createdAt } = op
  const opType = MESSAGE_OP_TYPES[op.opType]
  const inboxId = opType && hasWaited(dispatch) && cache?.resolveWellKnownFolderId(accountId, 'inbox')
  if (!inboxId || payload.sourceFolder !== inboxId) return null
  const members = await readOrNone(dispatch, async () => {
    const { accountEmail } = target
    const { messages } = await api.getThreadMessages({ threadId, accountId, accountEmail })
    return messages.filter(message => computeEmailFolders(message).includes(inboxId))
  })
  const unseen = members.filter(({ unread, date }) => unread && Date.parse(date) > createdAt)
  if (unseen.length === 0) return null
  const changes = members
    .filter(member => !unseen.includes(member))
    .map(({ id }) => ({ ...op, id, emailId: id, opType }))
  const answer = await dispatchBatch(dispatch, changes)
  const results = changes.map(({ id }) => resultOfRow(answer, id))
  return results.find(({ kind }) => kind !== 'ok') ?? { kind: 'ok', sparedIds: unseen.map(({ id }) => id) }
}

/** To be called before the folder is marked as read. The function that it answers marks these unread again. */
export const keepUnseenUnread = async (
  dispatch: Dispatch,
  folderId: string,
): Promise<() => Promise<unknown>> => {
  const { api, op, payload, target } = dispatch
  const { accountId } = op
  const clickedAt = finiteNumber(payload.apply.clickedAt) ?? op.createdAt
  const unseen = !hasWaited(dispatch)
    ? []
    : await readOrNone(dispatch, async () => {
        const query = { accountId, folderId, includeBody: false, filters: { unread: true } }
        const { emails } = await api.listEmails(query)
        return emails.filter(({ date }) => Date.parse(filledText(date) ?? '') > clickedAt)
      })
  return async () => {
    if (unseen.length === 0) return
    const items = unseen.map(({ id }) => ({ ...target, emailId: id }))
    await readOrNone(dispatch, async () => (await api.markReadBatch(items, false)).success)
  }
}

/** A mailbox that this device serves itself changes only what it names. */
const hasWaited = ({ clock, op }: Dispatch): boolean =>
  !isImapAccountId(op.accountId) && clock.now() - op.createdAt >= UNSEEN_AFTER_MS

/** The change itself must not fail with it. */
const readOrNone = async <Item>(
  { log, op }: Dispatch,
  read: () => Promise<readonly Item[]>,
): Promise<readonly Item[]> => {
  try {
    return await read()
  } catch (error) {
    log.warn(`Unseen mail not spared op_id:${op.id} reason:${messageOf(error)}`)
    return []
  }
}
