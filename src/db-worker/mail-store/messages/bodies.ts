// Stores bodies of messages that were cached without them: when the user opens a message, and in advance in
// the background. Neither changes what a list shows of the message, but adds what an IMAP list does not
// tell: its preview and its files.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { EmailAttachment } from '#shared/types/email.ts'
import { inTransaction } from '../../transaction.ts'
import type { EmailTableRow, IncomingEmail } from '../core/email-record.ts'
import { IS_DRAFT_BEING_EDITED } from '../core/query-conditions.ts'
import { columnText } from '../core/record-fields.ts'
import type { StoreContext } from '../core/store-context.ts'
import { storedRecord } from '../core/stored-json.ts'
import { reindexEmail } from '../search/full-text-index.ts'
import { _isDraftBeingEdited, type DraftGuard, isSkippedDraft } from './draft-states.ts'
import { putBody, storedEmailRow } from './row-write.ts'

/** Days for which bodies are fetched in advance. Older mail gets its body when it is opened. */
const BODY_PREFETCH_WINDOW_DAYS = 45
const DAY_MS = 86_400_000

export type PrefetchCandidate = Readonly<{
  emailId: string
  threadId: string
  accountId: string
  accountEmail: string | null
}>

/** Fields that come with the body, and are stored if they are not known yet. */
export type PrefetchExtras = Readonly<{
  calendarInvitation?: unknown
  calendarData?: unknown
  snippet?: string
  attachments?: readonly EmailAttachment[] | undefined
}>

/** Selects the newest message without a body. CROSS JOIN keeps the query on the index of such messages. */
const NEXT_CANDIDATE_SQL = `
  SELECT e.id AS emailId, e.thread_id AS threadId, e.account_id AS accountId, a.email AS accountEmail
  FROM emails e INDEXED BY idx_emails_needs_body CROSS JOIN accounts a ON a.id = e.account_id
  WHERE e.has_full_body = 0 AND e.date >= :floor AND e.thread_id IS NOT NULL AND NOT ${IS_DRAFT_BEING_EDITED}
    AND e.id NOT IN (SELECT value FROM json_each(:emails))
    AND e.account_id NOT IN (SELECT value FROM json_each(:accounts))
    AND e.thread_id NOT IN (SELECT value FROM json_each(:threads))
  ORDER BY e.date DESC LIMIT 1`

export const bodies = (store: StoreContext) => ({
  /** Stores the body that the server has just returned, even an empty one. */
  updateEmailBody(emailId: string, body: IncomingEmail, guard?: DraftGuard): void {
    const row = emailId && body ? storedEmailRow(store, emailId) : undefined
    if (!row || isSkippedDraft(store, emailId, guard)) return
    const html = columnText(body.htmlBody || body.html_body)
    const text = columnText(body.textBody || body.text_body)
    inTransaction(store.connection, () => writeBody(store, row, html, text, Boolean(html || text)))
  },

  /** Stores the Message-ID that some lists lack. A known one stays. */
  backfillEmailMessageId: (emailId: string, messageId: string): boolean =>
    Boolean(emailId && messageId) &&
    store.run(
      `UPDATE emails SET message_id = ? WHERE id = ? AND ifnull(message_id, '') = ''`,
      messageId,
      emailId,
    ) > 0,

  /** Replaces the attachments of a draft, to which the server gives new ids with every save. */
  updateEmailAttachments(
    emailId: string,
    attachments: readonly EmailAttachment[] | undefined,
    guard?: DraftGuard,
  ): void {
    const row = emailId ? storedEmailRow(store, emailId) : undefined
    if (!row || isSkippedDraft(store, emailId, guard)) return
    writeExtras(store, emailId, { ...storedRecord(row.extras_json), attachments })
  },

  /** Returns the newest message without a body, except for the excluded ones. */
  pickNextPrefetchCandidate(
    emailIds: readonly string[],
    accountIds: readonly string[] = [],
    threadIds: readonly string[] = [],
  ): PrefetchCandidate | null {
    const candidate = store.get<PrefetchCandidate>(NEXT_CANDIDATE_SQL, {
      floor: new Date(store.now() - BODY_PREFETCH_WINDOW_DAYS * DAY_MS).toISOString(),
      emails: JSON.stringify(emailIds ?? []),
      accounts: JSON.stringify(accountIds ?? []),
      threads: JSON.stringify(threadIds ?? []),
    })
    return candidate ?? null
  },

  /**
   * Stores a body that was fetched in advance. A draft that the user has begun to edit since keeps its text.
   * A message without any text counts as complete.
   */
  upsertBodyForPrefetch(
    emailId: string,
    html: string | null,
    text: string | null,
    extras?: PrefetchExtras | null,
  ): 'written' | 'protected' | 'no-row' {
    const row = emailId ? storedEmailRow(store, emailId) : undefined
    if (!row) return 'no-row'
    if (_isDraftBeingEdited(store, emailId)) return 'protected'
    inTransaction(store.connection, () => {
      const known = storedRecord(row.extras_json)
      // A known invitation stays, since it may contain the user's answer.
      const isNews = extras && ('calendarInvitation' in extras || 'calendarData' in extras)
      const isInvited = isNews && known.calendarInvitation == null
      const attachments = known.attachments ?? extras?.attachments
      if (isInvited || attachments !== known.attachments) {
        const { calendarInvitation, calendarData } = { ...known, ...(isInvited && extras) }
        writeExtras(store, emailId, { ...known, attachments, calendarInvitation, calendarData })
      }
      const snippet = row.snippet || (extras?.snippet ?? row.snippet)
      if (snippet !== row.snippet) store.run('UPDATE emails SET snippet = ? WHERE id = ?', snippet, emailId)
      // Keeps the stored text of a large IMAP message when none has come: it was only left out, and a stored
      // text never changes.
      const isLeftOut = !html && !text && row.has_full_body === 1 && isImapAccountId(row.account_id)
      if (!isLeftOut) writeBody(store, { ...row, snippet }, columnText(html), columnText(text), true)
    })
    return 'written'
  },
})

const writeExtras = (store: StoreContext, emailId: string, extras: IncomingEmail): void => {
  store.run('UPDATE emails SET extras_json = ? WHERE id = ?', JSON.stringify(extras), emailId)
}

const writeBody = (
  store: StoreContext,
  row: EmailTableRow,
  html: string | null,
  text: string | null,
  isComplete: boolean,
): void => {
  putBody(store, row.id, { html, text })
  store.run('UPDATE emails SET has_full_body = ? WHERE id = ?', isComplete ? 1 : 0, row.id)
  reindexEmail(store, row)
}
