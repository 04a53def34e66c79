// One page of a change feed and what asks for it, the same for every provider.

import type { WireRecord } from '#shared/read-fields.ts'
import type { SnoozeChange } from '../snooze/snooze-changes.ts'
import type { ParsedEmail } from '../wire/message.ts'

export type FetchChangesParams = Readonly<{
  accountId: string
  /** The stored cursor: of Gmail for the account, else of one folder. */
  historyId: string
  pageToken?: string | undefined
  limit?: number | undefined
  /** IMAP only; the inbox when absent. */
  folderId?: string | undefined
  timeoutMs?: number | undefined
  signal?: AbortSignal | undefined
  /** IMAP only. False asks for an answer at once, also when nothing is new. */
  imapWaitForChanges?: boolean | undefined
}>

/** Keys and values as the server sent them: a key that is there has changed, null clears it. */
export type EmailPatch = Readonly<{
  emailId: string
  patch: WireRecord
  /** Told like new mail, so it may have come into the folder only now. */
  mayBeNew?: true
}>

export type ChangesPage = Readonly<{
  added: readonly ParsedEmail[]
  updated: readonly EmailPatch[]
  deleted: readonly string[]
  snoozeEvents: readonly SnoozeChange[]
  /** The cursor after this page. Empty leaves the stored one as it is. */
  newHistoryId: string
  /** Null on the last page. */
  pageToken: string | null
}>
