// Keeps conversations of IMAP mail together. This device sends such mail itself and stores it at once; the
// provider's own copy comes later, under another id. Some relays even give it another Message-ID on the way,
// so that the replies name a message that nobody has.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { addressSet } from '#shared/mail/addresses.ts'
import {
  canonicalImapRfcThreadId,
  IMAP_RFC_THREAD_PREFIX,
  imapRfcThreadId,
  messageAncestry,
  parseImapRfcThreadId,
} from '#shared/mail/imap-thread-ids.ts'
import { isLocalImapSentCopy } from '#shared/mail/local-imap-rows.ts'
import {
  IMAP_MESSAGE_REF_PREFIX,
  isVedovudIntentMessageId,
  normalizeMessageId,
} from '#shared/mail/message-ids.ts'
import { listOf, textOf } from '#shared/outside-values.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { baseSubject } from '../core/base-subject.ts'
import {
  coerceFromField,
  type EmailTableRow,
  type IncomingEmail,
  rowToEmail,
  toIsoDate,
} from '../core/email-record.ts'
import { isOwnImapMessage, parseDateMs } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { writeAndUpdateCounts } from '../folders/folder-counters.ts'
import { readFoldersByEmail } from '../folders/folder-membership.ts'
import { _renameEmailKeyDirect, _renameEmailKeyMerge } from './key-renames.ts'
import { _emailCarriesBody, storedEmailRow } from './row-write.ts'

/**
 * The most by which the date of the provider's copy may differ from the send. A reply may seem as much older
 * than its parent.
 */
const PROVIDER_SENT_COPY_WINDOW_MS = 10 * 60_000

/** How long after a send a reply to it can still be recognised by its subject. */
const REWRITTEN_PARENT_WINDOW_MS = 30 * 86_400_000

/** Reads the ids of a record, whatever types a server has sent. */
const readIds = ({ id, accountId, messageId, threadId }: IncomingEmail) => ({
  id: textOf(id),
  accountId: textOf(accountId),
  messageId: textOf(messageId),
  threadId: textOf(threadId),
})

const readDateMs = ({ date }: IncomingEmail): number => parseDateMs(toIsoDate(date))

const readRecipients = (
  email: IncomingEmail,
  ...fields: readonly ('to' | 'cc' | 'bcc')[]
): ReadonlySet<string> => addressSet(fields.flatMap(field => listOf(email[field] as readonly string[])))

const LATEST_DATE_MS = 8.64e15

const isoOf = (milliseconds: number): string =>
  new Date(Math.max(-LATEST_DATE_MS, Math.min(milliseconds, LATEST_DATE_MS))).toISOString()

/** Returns both forms in which Message-IDs are stored: without and with angle brackets. */
const listMessageIdForms = (messageId: string): readonly [string, string] => {
  const bare = normalizeMessageId(messageId)
  return [bare, `<${bare}>`]
}

const isRfcThreadId = (threadId: string | null | undefined): threadId is string =>
  textOf(threadId).startsWith(IMAP_RFC_THREAD_PREFIX)

const hasOverlap = (some: ReadonlySet<string>, others: ReadonlySet<string>): boolean =>
  !some.isDisjointFrom(others)

type Adoption = Readonly<{
  email: IncomingEmail
  /** The id that the message had on this device. */
  adoptedId: string | null
}>

/**
 * Replaces the copy that this device has written by the provider's, so that the message shows once. Must
 * run, like everything here, in the transaction that then writes the record.
 */
export const _adoptImapSentCopy = (
  store: StoreContext,
  email: IncomingEmail,
  folders: readonly string[] | null,
): Adoption => {
  const asItIs = { email, adoptedId: null }
  const { id, accountId, messageId } = readIds(email)
  if (!isImapAccountId(accountId) || !messageId || !folders?.length) return asItIs
  const forms = listMessageIdForms(messageId)
  if (forms.includes(id)) return asItIs
  const row = forms.map(form => storedEmailRow(store, form)).find(Boolean)
  const own = row ? rowToEmail(row) : _findProvisionalImapSentCopy(store, email)
  if (!own || own.accountId !== accountId || !isLocalImapSentCopy(own)) return asItIs
  const ownFolders = readFoldersByEmail(store, accountId, [own.id]).get(own.id) ?? []
  if (!ownFolders.some(folder => folders.includes(folder))) return asItIs

  const isAdopted = writeAndUpdateCounts(store, [own.id, id], () => replaceLocalCopy(store, own.id, id))
  const keepsSnippet = !email.snippet && !_emailCarriesBody(email)
  const lacksBlindCopies = listOf(email.bcc as readonly string[]).length === 0
  return {
    email: {
      ...email,
      ...(keepsSnippet && { snippet: own.snippet }),
      ...(lacksBlindCopies && own.bcc && { bcc: own.bcc }),
    },
    adoptedId: isAdopted ? own.id : null,
  }
}

const replaceLocalCopy = (store: StoreContext, ownId: string, id: string): boolean =>
  storedEmailRow(store, id) ? _renameEmailKeyMerge(store, ownId, id) : _renameEmailKeyDirect(store, ownId, id)

const LOCAL_SENT_SQL = `
  SELECT * FROM emails
  WHERE account_id = ? AND date >= ? AND date <= ? AND id = message_id AND is_draft = 0 ORDER BY date DESC`

/**
 * For relays that rewrite Message-IDs: finds the copy with the same subject and recipients, sent at the same
 * time.
 */
export const _findProvisionalImapSentCopy = (store: StoreContext, email: IncomingEmail): EmailRow | null => {
  const { id, accountId } = readIds(email)
  const dateMs = readDateMs(email)
  if (!id.startsWith(IMAP_MESSAGE_REF_PREFIX) || email.isDraft || !dateMs) return null
  const rows = store.all<EmailTableRow>(
    LOCAL_SENT_SQL,
    accountId,
    isoOf(dateMs - PROVIDER_SENT_COPY_WINDOW_MS),
    isoOf(dateMs + PROVIDER_SENT_COPY_WINDOW_MS),
  )
  if (rows.length === 0) return null
  const addressees = readRecipients(email, 'to', 'cc')
  const isTheSame = (own: EmailRow): boolean =>
    own.localSmtpSentIdProvisional === true &&
    own.subject.trim() === textOf(email.subject).trim() &&
    addressees.symmetricDifference(readRecipients(own, 'to', 'cc')).size === 0
  return rows.map(row => rowToEmail(row)).find(isTheSame) ?? null
}

const THREAD_BY_MESSAGE_ID_SQL = `
  SELECT thread_id FROM emails INDEXED BY idx_emails_msgid WHERE message_id IN (?, ?) AND account_id = ?`

/** Returns undefined when no message of the account has the Message-ID. */
const threadOfMessage = (store: StoreContext, accountId: string, messageId: string) =>
  store.get<Readonly<{ thread_id: string | null }>>(
    THREAD_BY_MESSAGE_ID_SQL,
    ...listMessageIdForms(messageId),
    accountId,
  )

const hasOtherMember = (store: StoreContext, accountId: string, threadId: string, id: string): boolean =>
  store.get(
    'SELECT id FROM emails WHERE account_id = ? AND thread_id = ? AND id <> ?',
    accountId,
    threadId,
    id,
  ) !== undefined

const OWN_SENDS_SQL = `
  SELECT * FROM emails
  WHERE account_id = ? AND date >= ? AND date <= ?
    AND (message_id GLOB 'vedovud.*' OR message_id GLOB '<vedovud.*') ORDER BY date DESC`

/** Puts a reply into the conversation of its parent, where its own headers lead to another one. */
export const _relinkImapReplyThread = (store: StoreContext, email: IncomingEmail): IncomingEmail => {
  const { id, accountId } = readIds(email)
  if (!isImapAccountId(accountId) || typeof email.threadId !== 'string') return email
  const ownThread = canonicalImapRfcThreadId(email.threadId, accountId)
  const joined = isRfcThreadId(ownThread) ? findJoinedThread(store, email, ownThread) : null
  if (joined?.via)
    store.log.info('[OfflineCache] Relinked IMAP reply', {
      emailId: id,
      accountId: shortHash(accountId),
      via: joined.via,
    })
  const threadId = joined?.threadId ?? ownThread
  return threadId === email.threadId ? email : { ...email, threadId }
}

/**
 * Returns null when the reply stays in the conversation of its own headers. `via` says how another one was
 * found.
 */
const findJoinedThread = (
  store: StoreContext,
  email: IncomingEmail,
  ownThread: string,
): Readonly<{ threadId: string; via?: 'ancestor' | 'subject' }> | null => {
  const { id, accountId } = readIds(email)
  // A stored conversation stays: the headers of a message never change, so an earlier run has chosen it.
  const storedThread = storedEmailRow(store, id)?.thread_id
  if (isRfcThreadId(storedThread)) return { threadId: storedThread }
  if (hasOtherMember(store, accountId, ownThread, id)) return null

  const ancestors = messageAncestry(email.references as readonly string[], textOf(email.inReplyTo))
  for (const ancestor of ancestors.toReversed()) {
    const parent = threadOfMessage(store, accountId, ancestor)
    if (!parent) continue
    const { thread_id: threadId } = parent
    return threadId && threadId !== ownThread ? { threadId, via: 'ancestor' } : null
  }
  // Searches by subject only when the provider says that its relay rewrites ids: otherwise the "Invoice"
  // mails of two strangers would become one conversation.
  const mayBeRewritten = ancestors.length > 0 && email.imapRelayRewritesId === true
  const threadId = mayBeRewritten && findAnsweredSend(store, email)?.threadId
  return threadId ? { threadId, via: 'subject' } : null
}

/**
 * For relays that rewrite Message-IDs: finds the newest message with the same subject that the user has sent
 * to the author of this reply.
 */
const findAnsweredSend = (store: StoreContext, reply: IncomingEmail): EmailRow | undefined => {
  const { id, accountId } = readIds(reply)
  const dateMs = readDateMs(reply)
  const subject = baseSubject(reply.subject)
  const senders = addressSet([coerceFromField(reply.from)])
  if (!dateMs || !subject || senders.size === 0) return undefined
  const sends = store.all<EmailTableRow>(
    OWN_SENDS_SQL,
    accountId,
    isoOf(dateMs - REWRITTEN_PARENT_WINDOW_MS),
    isoOf(dateMs + PROVIDER_SENT_COPY_WINDOW_MS),
  )
  return sends
    .map(row => rowToEmail(row))
    .find(
      send =>
        send.id !== id &&
        isVedovudIntentMessageId(send.messageId) &&
        isOwnImapMessage(send) &&
        baseSubject(send.subject) === subject &&
        hasOverlap(readRecipients(send, 'to', 'cc', 'bcc'), senders) &&
        send.threadId !== null,
    )
}

/**
 * Moves replies to another conversation. One that is snoozed or has waiting changes stays, since those name
 * it by its id.
 */
const MOVE_ANSWERS_SQL = `
  UPDATE emails SET thread_id = :thread WHERE account_id = :account AND thread_id = :begun
    AND NOT EXISTS (SELECT 1 FROM thread_snooze WHERE account_id = :account AND thread_id = :begun)
    AND NOT EXISTS (SELECT 1 FROM op_queue WHERE account_id = :account AND thread_id = :begun)`

/**
 * Takes in replies that were stored before their parent: a first synchronisation begins with the newest
 * mail. Replies that name nothing before this message have started a conversation of their own.
 */
export const _pullEarlierAnswers = (store: StoreContext, email: IncomingEmail): void => {
  const { id, accountId, messageId, threadId } = readIds(email)
  if (!isImapAccountId(accountId) || !isRfcThreadId(threadId)) return
  const begun = imapRfcThreadId(accountId, [], null, messageId)
  if (begun === null || begun === threadId) return
  // Mostly there is no such conversation, which saves the other queries.
  if (!hasOtherMember(store, accountId, begun, id) || storedEmailRow(store, id)) return
  // Ignores a second message with this id: it could be forged to bring the conversation of the first one
  // into another.
  if (threadOfMessage(store, accountId, messageId)) return
  store.run(MOVE_ANSWERS_SQL, { thread: threadId, account: accountId, begun })
}

const createExaminedSends = (): Set<string> => new Set()

const OTHER_THREADS_SQL = `
  SELECT thread_id, subject, from_addr FROM emails
  WHERE account_id = ? AND date >= ? AND date <= ? AND thread_id <> ?`

/**
 * Takes in replies that name a Message-ID which a relay has rewritten. Each send is examined once:
 * `examined` collects those of this transaction, and `_commitOrphanPulls` remembers them after the commit.
 */
export const _pullOrphanRepliesOntoImapSend = (
  store: StoreContext,
  email: IncomingEmail,
  examined: Set<string>,
): void => {
  if (email.imapRelayRewritesId !== true || email.isDraft) return
  const { id, accountId, messageId, threadId } = readIds(email)
  const isRewrittenSend =
    isImapAccountId(accountId) &&
    isRfcThreadId(threadId) &&
    isVedovudIntentMessageId(messageId) &&
    isOwnImapMessage({ accountId, from: coerceFromField(email.from) })
  const key = [accountId, id, threadId].join('\0')
  if (!isRewrittenSend || examined.has(key) || store.memory(createExaminedSends).has(key)) return
  examined.add(key)

  const dateMs = readDateMs(email)
  const subject = baseSubject(email.subject)
  const addressees = readRecipients(email, 'to', 'cc', 'bcc')
  if (!dateMs || !subject || addressees.size === 0) return
  const others = store.all<Pick<EmailTableRow, 'thread_id' | 'subject' | 'from_addr'>>(
    OTHER_THREADS_SQL,
    accountId,
    isoOf(dateMs),
    isoOf(dateMs + REWRITTEN_PARENT_WINDOW_MS),
    threadId,
  )
  const answers = others.filter(
    other => baseSubject(other.subject) === subject && hasOverlap(addressSet([other.from_addr]), addressees),
  )
  for (const thread of new Set(answers.map(({ thread_id }) => thread_id))) {
    const root = parseImapRfcThreadId(thread)?.root
    // A conversation whose first message is here misses nothing.
    if (!root || threadOfMessage(store, accountId, root)) continue
    const changes = store.run(MOVE_ANSWERS_SQL, { thread: threadId, account: accountId, begun: thread })
    if (changes === 0) continue
    store.log.info('[OfflineCache] Relinked IMAP reply thread onto send', {
      emailId: id,
      accountId: shortHash(accountId),
      rows: changes,
    })
  }
}

export const _commitOrphanPulls = (store: StoreContext, examined: ReadonlySet<string>): void => {
  const known = store.memory(createExaminedSends)
  for (const key of examined) known.add(key)
}
