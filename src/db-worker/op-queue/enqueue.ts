// Adds the user's changes to the queue. A change that repeats or overrides a waiting one replaces it, but
// keeps its attempts and its waiting time: clicking again neither hurries a busy server nor resets the
// attempts.

import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { isOutlookAccountId, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import {
  GMAIL_SYNTHETIC_ARCHIVE_ID,
  isGmailUserLabel,
  keepsGmailLabelOnMove,
} from '#shared/mail/folder-ids.ts'
import { NEW_MAIL_LEAD_MS } from '#shared/mail/limits.ts'
import { filledText } from '#shared/read-fields.ts'
import { MERGE_GROUPS, OP_KINDS, type OpType } from '#shared/types/op-kinds.ts'
import type { EnqueueInput, EnqueueResult, OpPayload } from '#shared/types/op-queue.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { storedRecord } from '../mail-store/core/stored-json.ts'
import { inCountedTransaction, writeAndUpdateCounts } from '../mail-store/folders/folder-counters.ts'
import { removeFromFolder } from '../mail-store/threads/thread-moves.ts'
import { hideDraftOfSend } from './draft-of-send.ts'
import { readQueueClock } from './queue-clock.ts'
import { updateStarredLabel } from './starred-place.ts'
import { listUnreadMarksForMove } from './unread-arrivals.ts'

type FoldedRow = Readonly<{
  op_type: OpType
  created_at: number
  payload_json: string
  attempt_count: number
  next_retry_at: number | null
  last_error: string | null
}>

export const enqueue = (
  store: StoreContext,
  input: EnqueueInput,
  now = readQueueClock(store),
): EnqueueResult => {
  if (!Object.hasOwn(MERGE_GROUPS, input.opType)) {
    throw new Error(`[OpQueue] unknown kind of change op_type:${input.opType}`)
  }
  return inCountedTransaction(store, () => {
    updateStarredLabel(store, input)
    hideDraftOfSend(store, input)
    for (const mark of listUnreadMarksForMove(store, input)) enqueue(store, mark, now)
    if (mustNotMerge(store, input, now)) {
      return { opId: insertOp(store, input, now, []), mergedCount: 0, cancelOut: false }
    }
    const folded = deleteReplacedOps(store, input)
    clearRemovalFolders(store, input, folded)
    const cancelOut = input.serverCurrent !== undefined && isDeepStrictEqual(input.apply, input.serverCurrent)
    const opId = cancelOut ? '' : insertOp(store, input, now, folded)
    return { opId, mergedCount: folded.length, cancelOut }
  })
}

export const enqueueing = (store: StoreContext) => ({
  enqueue: (input: EnqueueInput): EnqueueResult => enqueue(store, input),

  /** Queues all changes or none. Returns the results in their order. */
  enqueueAll: (inputs: readonly EnqueueInput[]): readonly EnqueueResult[] =>
    inCountedTransaction(store, () => inputs.map(input => enqueue(store, input))),
})

const IS_REPLACED = `account_id = :account AND email_id IS :email AND status = 'queued'
  AND op_type IN (SELECT value FROM json_each(:types))`

const bindReplacedOps = ({ accountId, emailId, opType }: EnqueueInput) => ({
  account: accountId,
  email: emailId,
  types: JSON.stringify(listReplacedTypes(accountId, opType)),
})

/**
 * Returns the kinds of waiting changes that a new one replaces. Gmail's archive only leaves the inbox, so
 * mail that is still to get a label, or to leave trash or spam, must do so as well.
 */
const listReplacedTypes = (accountId: string, opType: OpType): readonly OpType[] =>
  opType === 'archive' && providerKindFromAccountId(accountId) === 'gmail'
    ? MERGE_GROUPS.archive.filter(type => type !== 'not-spam' && type !== 'move')
    : MERGE_GROUPS[opType]

/**
 * Whether to keep earlier changes beside this one. An undo must not replace what the user has done with the
 * message since, nor its own earlier steps.
 */
const mustNotMerge = (store: StoreContext, input: EnqueueInput, now: number): boolean => {
  if (MERGE_GROUPS[input.opType].length === 0) return true
  if (!input.undoOf) return false
  // Takes the earlier time, since the clock may have been set back after the removal.
  const since = Math.min(input.undoOf.createdAt, now)
  const later = store.get(`SELECT 1 FROM op_queue WHERE ${IS_REPLACED} AND created_at >= :since LIMIT 1`, {
    ...bindReplacedOps(input),
    since,
  })
  return later !== undefined
}

/** Returns the oldest first. */
const deleteReplacedOps = (store: StoreContext, input: EnqueueInput): readonly FoldedRow[] => {
  const rows = store.all<FoldedRow>(
    `DELETE FROM op_queue WHERE ${IS_REPLACED}
    RETURNING op_type, created_at, payload_json, attempt_count, next_retry_at, last_error`,
    bindReplacedOps(input),
  )
  return rows.toSorted((a, b) => a.created_at - b.created_at)
}

/**
 * Takes the message out of the folder to which a removal has moved it, such as the trash. A waiting undo has
 * hidden it there. The change that replaces the undo hides only the folder to which the message has
 * returned.
 */
const clearRemovalFolders = (
  store: StoreContext,
  input: EnqueueInput,
  folded: readonly FoldedRow[],
): void => {
  const { accountId, emailId, opType, sourceFolder, undoOf } = input
  if (!emailId || undoOf) return
  for (const { payload_json } of folded) {
    const { undoOf: removal, sourceFolder: folderId } = storedRecord(payload_json)
    if (!removal || typeof folderId !== 'string' || folderId === sourceFolder) continue
    const kind = store.get<{ is_trash: number }>(
      'SELECT is_trash FROM folder_kinds WHERE account_id = ? AND folder_id = ?',
      accountId,
      folderId,
    )
    // When the message is removed once more, it belongs in that folder.
    const isSameRemoval = opType === (kind?.is_trash === 1 ? 'delete-soft' : 'archive')
    if (!isSameRemoval)
      writeAndUpdateCounts(store, [emailId], () => removeFromFolder(store, accountId, folderId, [emailId]))
  }
}

const insertOp = (
  store: StoreContext,
  input: EnqueueInput,
  now: number,
  folded: readonly FoldedRow[],
): string => {
  const id = randomUUID()
  const waits = [input.initialNextRetryAt, ...folded.map(row => row.next_retry_at)].filter(
    time => typeof time === 'number',
  )
  store.run(
    `INSERT INTO op_queue (id, email_id, account_id, op_type, payload_json, attempt_count, last_error, created_at,
      next_retry_at, source_folder, thread_id)
    VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    id,
    input.emailId,
    input.accountId,
    input.opType,
    JSON.stringify({ ...payloadOf(input, folded), newestKnown: findNewestKnown(store, input, now) }),
    Math.max(input.initialAttemptCount ?? 0, ...folded.map(row => row.attempt_count)),
    folded.findLast(row => row.last_error)?.last_error ?? null,
    now,
    waits.length > 0 ? Math.max(...waits) : null,
    findLeftFolder(input),
    // Only for changes of a conversation: on that of a single message it would hide the whole conversation.
    input.emailId === null ? (input.threadId ?? null) : null,
  )
  return id
}

/**
 * Returns the date of the newest known message. Without a network, replies may wait on the server that the
 * user has not seen.
 */
const findNewestKnown = (
  store: StoreContext,
  { emailId, threadId }: EnqueueInput,
  now: number,
): number | undefined => {
  if (emailId !== null || !threadId) return undefined
  const known = store.get<{ newest: number | null }>(
    `SELECT max(unixepoch(date)) * 1000 AS newest FROM emails WHERE thread_id = ? AND unixepoch(date) * 1000 <= ?`,
    threadId,
    now + NEW_MAIL_LEAD_MS,
  )
  return known?.newest ?? undefined
}

/**
 * Returns the folder that the mail leaves. Mail that is moved to its own folder stays there. On Gmail an
 * archive only removes the inbox label, whichever folder the user was looking at. Archived mail that gets a
 * label is still archived, and a conversation keeps its labels when it returns to the inbox. Starred mail
 * that is filed stays starred, sent mail stays in Sent, and a draft in Drafts.
 */
const findLeftFolder = (input: EnqueueInput): string | null => {
  const { accountId, opType, apply, sourceFolder } = input
  if (!sourceFolder) return null
  const target = 'targetFolderId' in apply ? apply.targetFolderId : ''
  // An empty text is still a move, which replaces earlier ones, but out of no folder.
  if (providerKindFromAccountId(accountId) !== 'gmail')
    return (target || input.impliedTarget) === sourceFolder ? '' : sourceFolder
  const isArchive = OP_KINDS[opType].target === 'archive'
  const staysListed = target === sourceFolder || keepsGmailLabelOnMove(sourceFolder)
  const keepsPlace = staysListed || sourceFolder === GMAIL_SYNTHETIC_ARCHIVE_ID
  const keepsLabel = staysListed || (opType === 'thread-move' && isGmailUserLabel(sourceFolder))
  if (target === 'INBOX' && keepsLabel) return GMAIL_SYNTHETIC_ARCHIVE_ID
  return isArchive || (keepsPlace && isGmailUserLabel(target)) ? 'INBOX' : sourceFolder
}

const payloadOf = (input: EnqueueInput, folded: readonly FoldedRow[]): OpPayload => {
  const earlier = folded.map(row => storedRecord(row.payload_json))
  const isMarked = (mark: keyof OpPayload) => earlier.some(payload => payload[mark] === true)
  return {
    apply: input.apply,
    sourceFolder: input.sourceFolder,
    firstSourceFolder: MERGE_GROUPS.move.includes(input.opType) ? firstSourceOf(earlier[0]) : undefined,
    accountEmail: input.accountEmail,
    provisional: input.provisional || isMarked('provisional') || undefined,
    undoOf: input.undoOf?.opId,
    undoAfter: input.undoOf?.after || undefined,
    silentSuccess: input.silentSuccess || undefined,
    silentFailure: input.silentFailure || undefined,
    maybeApplied:
      isMarked('maybeApplied') || folded.some(row => isAheadOfServer(row, input.accountId)) || undefined,
    copyAttempt: earlier.findLast(payload => payload.copyAttempt)?.copyAttempt as OpPayload['copyAttempt'],
    todoId: input.todoId ?? (earlier.findLast(payload => payload.todoId)?.todoId as OpPayload['todoId']),
  }
}

/**
 * Whether the cache shows the message where the server does not have it yet: an undo shows it in its folder
 * at once, and on Outlook "not spam" in the inbox. When the user then undoes the change that replaces such a
 * one, dropping it is not enough.
 */
const isAheadOfServer = (row: FoldedRow, accountId: string): boolean =>
  storedRecord(row.payload_json).undoOf !== undefined ||
  (row.op_type === 'not-spam' && isOutlookAccountId(accountId))

const firstSourceOf = (first: Readonly<Record<string, unknown>> | undefined): string | null | undefined =>
  first && (filledText('firstSourceFolder' in first ? first.firstSourceFolder : first.sourceFolder) ?? null)
