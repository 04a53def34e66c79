import type { ImapFlow } from 'imapflow'
import type { MailPriority, NativeImap } from '../native-imap.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import type { ReadRows } from './fetch-messages.ts'

/**
 * Runs a sequence of commands alone on one connection. `op` and `folder` are for the log. Never call it from inside
 * another one: the outer keeps a connection that the inner may be waiting for.
 */
export type RunOperation = <Result>(
  op: string,
  folder: string | undefined,
  priority: MailPriority,
  operation: (client: ImapFlow) => Promise<Result>,
  signal?: AbortSignal,
) => Promise<Result>

export type RowReader = Readonly<{
  /** A row for each of the messages that exist and can be read. */
  readRows: ReadRows
  /** The message has failed for the first time. */
  mayComeLater(uid: number): boolean
}>

/** Runs an operation like `RunOperation`, and anew on another connection after a message has ended the first one. */
export type RunReading = <Result>(
  op: string,
  folder: string,
  priority: MailPriority,
  operation: (client: ImapFlow, reader: RowReader) => Promise<Result>,
  signal?: AbortSignal,
) => Promise<Result>

/**
 * `total` and `uidNext` are those of the folder when they were counted. Once mail has come or gone, the number no longer
 * holds.
 */
export type HiddenUnread = Readonly<{ total: number; uidNext: number | undefined; count: number }>

export type FolderList = Pick<NativeImap, 'folders' | 'createFolder' | 'destination' | 'resolveFolder'> &
  Readonly<{
    /** After everything that may have changed the folders, also when it failed. */
    _invalidateFolders(): void
    /** Takes every change of mail on the server, after which the folders have other counts. */
    _afterMailChange<Result>(change: Promise<Result>): Promise<Result>
    /**
     * A listing shows when other programs have changed mail, and then too the folders have other counts. The answer tells
     * whether the hidden unread mail must be counted anew.
     */
    _noteListedMail(
      path: string,
      listed: Readonly<{ total: number; hasNews: boolean }>,
    ): Readonly<{ mayHideUnread: boolean }>
    /** Unread mail that is marked as deleted. The server counts it, and no list shows it. */
    _noteHiddenUnread(path: string, hidden: HiddenUnread): void
    /** It has become read, with all other mail of the folder. */
    _forgetHiddenUnread(path: string): void
    /** Another number after each of these. */
    _changeCount(): number
  }>

/** What a session gives to each file of its operations. */
export type ImapContext = FolderList &
  Readonly<{ credentials: MailCredentials; _run: RunOperation; _runReading: RunReading }>
