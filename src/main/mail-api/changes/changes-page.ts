// The request for a page of a change feed, and the page, alike for every provider.

import type { WireRecord } from '#shared/read-fields.ts'
import type { SnoozeChange } from '../snooze/snooze-changes.ts'
import type { ParsedEmail } from '../wire/message.ts'

export type FetchChangesParams = Readonly<{
  accountId: string
  /** The stored cursor: for Gmail that of the account, otherwise that of one folder. */
  historyId: string
  pageToken?: string | undefined
  limit?: number | undefined
  /** Only for IMAP. The inbox when absent. */
  folderId?: string | undefined
  timeoutMs?: number | undefined
  signal?: AbortSignal | undefined
  /** Only for IMAP. With false the server answers at once, even when nothing is new. */
  imapWaitForChanges?: boolean | undefined
}>

/**
 * A changed message, with the server's field names. Each field that is there has changed, and null clears
 * it.
 */
export type EmailPatch = Readonly<{
  emailId: string
  patch: WireRecord
  /** Set when the server has called the message new, so it may have come into the folder only now. */
  mayBeNew?: true
}>

export type ChangesPage = Readonly<{
  added: readonly ParsedEmail[]
  updated: readonly EmailPatch[]
  deleted: readonly string[]
  snoozeEvents: readonly SnoozeChange[]
  /** The cursor after this page. When empty, the stored one stays. */
  newHistoryId: string
  /** Null on the last page. */
  pageToken: string | null
}>
