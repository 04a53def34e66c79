// What the parts of an IMAP session provide to each other.

import type { ImapFlow } from 'imapflow'
import type { MailPriority, NativeImap } from '../native-imap.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import type { ReadRows } from './fetch-messages.ts'

/**
 * Runs a sequence of commands alone on one connection. `op` and `folder` are for the log. Never nest calls:
 * the outer one keeps a connection that the inner one may be waiting for.
 */
export type RunOperation = <Result>(
  op: string,
  folder: string | undefined,
  priority: MailPriority,
  operation: (client: ImapFlow) => Promise<Result>,
  signal?: AbortSignal,
) => Promise<Result>

export type RowReader = Readonly<{
  /** Returns a row for each of the messages that exist and can be read. */
  readRows: ReadRows
  /** Whether the message has failed for the first time. */
  mayComeLater(uid: number): boolean
}>

/**
 * Like `RunOperation`, but runs the operation again on another connection after a message has ended the
 * first one.
 */
export type RunReading = <Result>(
  op: string,
  folder: string,
  priority: MailPriority,
  operation: (client: ImapFlow, reader: RowReader) => Promise<Result>,
  signal?: AbortSignal,
) => Promise<Result>

/**
 * `total` and `uidNext` are those of the folder at the time of counting. Once mail has come or gone, the
 * count is no longer valid.
 */
export type HiddenUnread = Readonly<{ total: number; uidNext: number | undefined; count: number }>

export type FolderList = Pick<NativeImap, 'folders' | 'createFolder' | 'destination' | 'resolveFolder'> &
  Readonly<{
    /** Call this after everything that may have changed the folders, also when it failed. */
    _invalidateFolders(): void
    /** Wraps every change of mail on the server, since it changes the counts of the folders. */
    _afterMailChange<Result>(change: Promise<Result>): Promise<Result>
    /**
     * Takes what a listing shows about changes by other programs, which also change the counts of the
     * folders. Returns whether the hidden unread mail must be counted again.
     */
    _noteListedMail(
      path: string,
      listed: Readonly<{ total: number; hasNews: boolean }>,
    ): Readonly<{ mayHideUnread: boolean }>
    /**
     * Takes the number of unread messages that are marked as deleted. The server counts them, but no list
     * shows them.
     */
    _noteHiddenUnread(path: string, hidden: HiddenUnread): void
    /** Call this when all mail of the folder has been marked as read. */
    _forgetHiddenUnread(path: string): void
    /** Returns another number after each change of mail. */
    _changeCount(): number
  }>

/** What a session provides to the files with its operations. */
export type ImapContext = FolderList &
  Readonly<{ credentials: MailCredentials; _run: RunOperation; _runReading: RunReading }>
