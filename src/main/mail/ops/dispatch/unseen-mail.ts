// Keeps a change away from mail that the user had not seen when they made it. Such mail arrives while the change waits
// for the network, or because it can still be undone. The backend changes whole conversations and folders, and would
// archive an answer, or mark it as read, before anybody has seen it.

import { isImapAccountId, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import { NEW_MAIL_LEAD_MS } from '#shared/mail/limits.ts'
import { filledText, finiteNumber } from '#shared/read-fields.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { OP_KINDS } from '#shared/types/op-kinds.ts'
import type { OpPayload, QueuedOp } from '#shared/types/op-queue.ts'
import { stampedWithFolders } from '../../sync/cache/email-folders.ts'
import { _resolvePhysicalTargetFolder, resolvePhysicalSourceFolder } from '../commit/commit-targets.ts'
import { tryOrWarn } from '../queue-log.ts'
import { dispatchBatch } from './dispatch-batch.ts'
import type { Dispatch } from './dispatch-context.ts'
import { type DispatchResult, resultOfRow } from './dispatch-result.ts'

/**
 * A change that is older than this has waited, and looks for unseen mail first. Less than the time for which a removal
 * from an IMAP account can be undone; for other accounts looking needs a request.
 */
export const UNSEEN_AFTER_MS = 5000
const PAGE_SIZE = 50
/** How much a server's two answers about one message may differ in its date. */
const SAME_MESSAGE_MS = 60_000
/** The date of the newest message is noted in whole seconds. */
const STORED_TO_MS = 1000

type SeenMembers = Readonly<{ memberIds?: readonly string[] | undefined; sparedIds?: readonly string[] }>

/** Changes those members one by one that the user has seen. Null when there are no others. */
export const changeSeenMembers = async (
  dispatch: Dispatch,
  threadId: string,
): Promise<DispatchResult | null> => {
  const { api, cache, op, payload, target } = dispatch
  const { accountId } = op
  const opType = OP_KINDS[op.opType].ofMessage
  if (!opType || !cache || !payload.sourceFolder || !isServedByBackend(op) || !hasWaited(dispatch))
    return null
  const source = resolvePhysicalSourceFolder(cache, op, payload.sourceFolder)
  const isGmail = providerKindFromAccountId(accountId) === 'gmail'
  // A conversation that returns to the inbox leaves nothing there, and an undo needs all of it.
  if (isGmail && _resolvePhysicalTargetFolder(cache, op, payload) === 'INBOX') return null
  const { accountEmail } = target
  const thread = await tryToSpare(dispatch, () =>
    api.getThreadMessages({ threadId, accountId, accountEmail }),
  )
  const members = stampedWithFolders(thread?.messages ?? []).filter(
    ({ folders }) =>
      folders.includes(source) ||
      // Gmail changes the whole conversation, so this includes what lies in the inbox too when the user acts in another
      // folder.
      (isGmail &&
        (folders.includes('INBOX') || (folders.length === 0 && source === GMAIL_SYNTHETIC_ARCHIVE_ID))),
  )
  const unseenIds = members
    .filter(({ email }) => email.unread && hasComeSince(dispatch, seenUpToOf(dispatch), email))
    .map(({ email }) => email.id)
  if (unseenIds.length === 0) return null
  const changes = members
    .filter(({ email }) => !unseenIds.includes(email.id))
    .map(({ email: { id } }) => ({ ...op, id, emailId: id, opType }))
  const answer = await dispatchBatch(dispatch, changes)
  const results = changes.map(({ id }) => resultOfRow(answer, id))
  const failure = results.find(({ kind }) => kind !== 'ok')
  if (failure) return failure
  await showUnseenMail(dispatch)
  return { kind: 'ok', sparedIds: unseenIds }
}

/** Lists the members that a change on an IMAP server is to name. */
export const listSeenMembers = async (
  dispatch: Dispatch,
  threadId: string,
  sourceFolder: string,
): Promise<SeenMembers> => {
  const { cache, op } = dispatch
  const present = await cache?.listThreadActionMemberIds(op.accountId, threadId, sourceFolder)
  if (!cache || !present?.length || !hasWaited(dispatch)) return { memberIds: present }
  const memberIds = await cache.listThreadActionMemberIds(
    op.accountId,
    threadId,
    sourceFolder,
    seenUpToOf(dispatch),
  )
  const sparedIds = present.filter(id => !memberIds.includes(id))
  if (sparedIds.length === 0) return { memberIds }
  await showUnseenMail(dispatch)
  return { memberIds, sparedIds }
}

/**
 * Must be called before the folder is marked as read. Returns a function that marks the unseen mail unread again, and
 * returns a failure after which all of it has to be repeated.
 */
export const keepUnseenUnread = async (
  dispatch: Dispatch,
  folderId: string,
): Promise<() => Promise<DispatchResult | null>> => {
  const { api, cache, op, payload } = dispatch
  const { accountId } = op
  const clickedAt = finiteNumber(payload.apply.clickedAt) ?? op.createdAt
  // Until the network went, only the inbox was up to date on this device.
  const isInbox = cache?.resolveWellKnownFolderId(accountId, 'inbox') === folderId
  const seenUpTo = latestSeen(isInbox ? payload.apply.watermarkDateTs : undefined, clickedAt)
  // An earlier attempt may have marked these as read, and then lost the network.
  const unseen = new Set(payload.unseenIds)
  if ((isServedByBackend(op) || isInbox) && hasWaited(dispatch))
    await tryToSpare(dispatch, async () => {
      const query = { accountId, folderId, includeBody: false, limit: PAGE_SIZE, filters: { unread: true } }
      let pageToken: string | null | undefined
      do {
        const page = await api.listEmails({ ...query, pageToken: pageToken ?? undefined })
        const newer = page.emails.filter(email => hasComeSince(dispatch, seenUpTo, email))
        for (const { id } of newer) unseen.add(id)
        pageToken = newer.length > 0 ? page.pageToken : null
      } while (pageToken)
    })
  const unseenIds = [...unseen]
  if (unseenIds.length > 0) await noteUnseenMail(dispatch, { unseenIds })
  return async () => {
    const { accountEmail } = payload
    const payloadJson = JSON.stringify({ accountEmail, apply: { isRead: false } })
    for (let start = 0; start < unseenIds.length; start += PAGE_SIZE) {
      const changes = unseenIds
        .slice(start, start + PAGE_SIZE)
        .map(id => ({ ...op, id, emailId: id, opType: 'mark-read' as const, payloadJson }))
      const answer = await dispatchBatch(dispatch, changes)
      const results =
        answer.kind === 'ok' ? [...answer.failed.keys()].map(id => resultOfRow(answer, id)) : [answer]
      // What the server refuses for good, such as a change of mail that is gone, must not fail the whole folder.
      const failure = results.find(({ kind }) => kind === 'retry' || kind === 'auth')
      if (failure) return failure
    }
    return null
  }
}

const noteUnseenMail = (
  { run, op, log }: Dispatch,
  unseen: Pick<OpPayload, 'seenUpTo' | 'unseenIds'>,
): Promise<unknown> =>
  tryOrWarn(
    error => log.warn('noteUnseenMail failed', { opId: op.id, msg: error }),
    () => run.opQueueStorage.noteUnseenMail(op.id, unseen),
  )

/** Shows the unseen mail in the lists again, which the change would go on hiding on this device. */
const showUnseenMail = (dispatch: Dispatch): Promise<unknown> =>
  noteUnseenMail(dispatch, { seenUpTo: seenUpToOf(dispatch) })

/** False for an account that this device serves itself, where a change touches only the mail that it names. */
const isServedByBackend = ({ accountId }: QueuedOp): boolean => !isImapAccountId(accountId)

const hasWaited = ({ clock, op }: Dispatch): boolean => clock.now() - op.createdAt >= UNSEEN_AFTER_MS

const seenUpToOf = ({ op, payload }: Dispatch): number => latestSeen(payload.newestKnown, op.createdAt)

/**
 * The date up to which the user had seen mail. What came while there was no network had not been seen either, although
 * it is older than the change. What was on this device had been, also when its sender's clock is fast.
 */
export const latestSeen = (newestKnown: unknown, changedAt: number): number => {
  const newestMs = finiteNumber(newestKnown)
  if (newestMs === undefined) return changedAt
  return Math.max(newestMs + STORED_TO_MS, Math.min(changedAt, newestMs + SAME_MESSAGE_MS))
}

/** Whether a message has come since. Mail that is dated far in the future does not count. */
const hasComeSince = ({ clock }: Dispatch, sinceMs: number, { date }: Pick<EmailRow, 'date'>): boolean => {
  const dateMs = Date.parse(filledText(date) ?? '')
  return dateMs > sinceMs && dateMs <= clock.now() + NEW_MAIL_LEAD_MS
}

/** Runs a step that protects unseen mail. If it fails, the change is made all the same. */
const tryToSpare = <Result>(
  { log, op }: Dispatch,
  step: () => Promise<Result>,
): Promise<Result | undefined> =>
  tryOrWarn(error => log.warn('Unseen mail not spared', { opId: op.id, reason: error }), step)
