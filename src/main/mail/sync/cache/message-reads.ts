/*
 * Answers reads of cached mail, partly by handing out storage methods as they are and partly by
 * guarding their input and reshaping their rows. Body reads try the memory in `bodies` first and
 * fill it from the database after a miss. Empty ids, empty id lists and blank searches are settled
 * without a query.
 */
import type { EmailRow } from '#shared/types/email.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import type { CacheContext } from './cache-context.ts'

const DEFAULT_MAX_RESULTS = 100

type SearchOptions = Omit<
  NonNullable<Parameters<SqliteStorageProxy['searchEmails']>[1]>,
  'limit' | 'skipRanks'
> &
  Readonly<{ maxResults?: number }>

type EmailBody = Readonly<Record<'htmlBody' | 'html_body' | 'textBody' | 'text_body', string | null>>

export const messageReads = ({ storage, bodies }: CacheContext) => ({
  getEmail: storage.getEmail,
  getAllEmails: storage.getAllEmails,
  getEmailsForThread: storage.getEmailsForThread,
  getPendingDraft: storage.getPendingDraft,
  listFailedDrafts: storage.listFailedDrafts,

  async describeEmail(
    emailId: string,
  ): Promise<Readonly<{ accountId: string; folderIds: readonly string[] }> | null> {
    const email = emailId ? await storage.getEmail(emailId) : null
    // A row without an account counts as not found, so callers can rely on a filled `accountId`.
    if (!email?.accountId) return null
    return { accountId: email.accountId, folderIds: await storage.getFoldersForEmail(emailId) }
  },

  async getEmailsAsMap(emailIds: readonly string[]): Promise<ReadonlyMap<string, EmailRow>> {
    const emails = emailIds.length > 0 ? await storage.getEmails(emailIds) : []
    return new Map(emails.map(email => [email.id, email]))
  },

  /** Reads a body from memory when it was written lately, and otherwise from the database. */
  async getEmailBodyWithFallback(emailId: string): Promise<EmailBody | null> {
    const remembered = bodies.get(emailId)
    const found = remembered ?? (await storage.getEmail(emailId))
    if (!found) return null
    // Only a row that was found is remembered; a missing message is looked up again on the next
    // call.
    if (!remembered) bodies.set(emailId, found)
    const htmlBody = found.htmlBody || null
    const textBody = found.textBody || null
    // Both spellings carry the same value. An `htmlBody` of '' with a `textBody` of 'Hi' gives
    // null and 'Hi'.
    return htmlBody || textBody ? { htmlBody, html_body: htmlBody, textBody, text_body: textBody } : null
  },

  async searchEmails(
    query: string,
    { maxResults = DEFAULT_MAX_RESULTS, ...options }: SearchOptions = {},
  ): Promise<readonly EmailRow[]> {
    // A blank query needs a sender or a participant to search by; other filters alone give no
    // hits.
    if (!query.trim() && !options.filters?.fromSender && !options.filters?.participant) return []
    const hits = await storage.searchEmails(query, { ...options, limit: maxResults, skipRanks: true })
    return hits.map(({ email }) => email)
  },
})
