// The operations of an IMAP account that this device connects to itself, and their results.

import type { CopyAttempt } from '#shared/types/op-queue.ts'
import type { DecodedEmail } from './mime/decoded-email.ts'
import type { MailCredentials } from './runtime/mail-credentials.ts'
import type { NativeSmtp } from './smtp/native-smtp.ts'

/** "foreground" means that the user waits, "background" is sync work, and "prefetch" loads bodies ahead. */
export type MailPriority = 'foreground' | 'background' | 'prefetch'

/** A folder as the server lists it. */
export type ImapFolder = Readonly<{
  /** The full name, which is also the id of the folder. */
  path: string
  /** The last component of the path. */
  name: string
  /** Empty on a server without a hierarchy. */
  delimiter: string
  /** The attributes, including those for special use such as \Sent. */
  flags: ReadonlySet<string>
  status?: Readonly<{ unseen?: number | undefined; messages?: number | undefined }> | undefined
  /** The UIDVALIDITY, when the server includes it in the list. */
  validity?: number | undefined
}>

export type NativeListParams = Readonly<{
  folderId?: string | undefined
  limit?: number | undefined
  includeBody?: boolean | undefined
  syncToken?: string | undefined
  pageToken?: string | undefined
  /** A day "YYYY-MM-DD", or an exact time. */
  beforeDate?: string | undefined
  afterDate?: string | undefined
  filters?: Readonly<{ unread?: boolean; flagged?: boolean }> | undefined
  query?: string | undefined
  /**
   * Set for a page that extends a list downwards. It then also contains mail that was filed earlier but is
   * newer than its oldest message, and mail that is dated before `beforeDate` but arrived after it.
   */
  fillsGaps?: boolean | undefined
  priority?: MailPriority | undefined
  signal?: AbortSignal | undefined
}>

type AbsenceOptions = Readonly<{
  /** Default is "background". */
  priority?: MailPriority
  /** Also counts mail that has only left the window which the provider shows. */
  countsHidden?: boolean
}>

export type NativeListPage = Readonly<{
  emails: readonly DecodedEmail[]
  /** Number of messages in the whole folder. */
  total: number
  hasMore: boolean
  syncToken: string
  pageToken: string | null
  /** Messages that the folder has lost since the given sync token. */
  deleted: readonly string[]
  uidvalidity: number
  /** Only with `fillsGaps`, when a gap is left: the page is complete only down to this date. */
  floorMs?: number
}>

export type NativeAttachment = Readonly<{ content: Buffer; mimeType: string; filename: string }>

export type NativeMailAction =
  | 'mark_read'
  | 'mark_unread'
  | 'star'
  | 'unstar'
  /** Deletes for good. */
  | 'delete'
  | 'archive'
  | 'trash'
  | 'junk'
  | 'inbox'
  | 'move'

export type NativeMoveResult = Readonly<{
  sourceId: string
  /** Absent when the server did not report it. The next sync of the destination then brings the message. */
  destinationId?: string
  destinationFolder: string
  /** False for a message that was already in the destination. */
  didMove: boolean
}>

/**
 * Where a move records its copy, so that another attempt finds it, even after a restart of the application.
 * Also finds messages again whose id has changed.
 */
export type CopyNotes = Readonly<{
  messageIdOf(ref: string): Promise<string | undefined>
  earlier: CopyAttempt | undefined
  /** Never rejects. */
  note(attempt: CopyAttempt): Promise<unknown>
}>

/** Recognises the copy that a relay has filed itself, under a Message-ID of its own. */
export type SentCopyProbe = Readonly<{
  subject: string
  /** The addresses in To and Cc. */
  recipients: readonly string[]
  sentAtMs: number
}>

/** A `ref` is the id of a message. Without a priority, the user waits. */
export type NativeImap = Readonly<{
  credentials: MailCredentials
  /** Reads and files through this session, and closes with it. */
  smtp: NativeSmtp

  /** At most a minute old, and read again after every change made here. */
  folders(priority?: MailPriority): Promise<readonly ImapFolder[]>
  /** Makes the next call of `folders` read the list again. */
  forgetFolders(): void
  /** Returns the path of the new folder. */
  createFolder(name: string, parent?: string): Promise<string>
  /** Returns the path of the folder with a role such as "trash". Creates it when there is none. */
  destination(role: string): Promise<string>
  /** Returns the path of the folder that a message id belongs to. */
  resolveFolder(ref: string, folderHint?: string, priority?: MailPriority): Promise<string>

  /** Returns a page, newest first. With a sync token, returns the changes since then, oldest first. */
  list(params: NativeListParams): Promise<NativeListPage>
  /** Returns the messages of the inbox above a UID, with background priority. Without bodies by default. */
  since(uid: number, uidvalidity: number, includeBody?: boolean): Promise<NativeListPage>
  /** Returns those of the messages that the folder no longer contains. */
  absentFrom(folder: string, refs: readonly string[], options?: AbsenceOptions): Promise<readonly string[]>

  read(ref: string, folderHint?: string, priority?: MailPriority): Promise<DecodedEmail>
  raw(ref: string): Promise<Buffer>
  /** `part` is the id of an attachment, a MIME part number such as "1.2". */
  attachment(ref: string, part: string): Promise<NativeAttachment>
  /**
   * Returns the ids of a message in all folders that contain it, folder by folder. For a message that
   * another program has moved.
   */
  findInFolders(rfcMessageId: string): AsyncIterable<string>

  /**
   * Only moves return results, and marks of mail whose id has changed. Works folder by folder: after an
   * error, the earlier folders stay changed.
   */
  mutate(
    refs: readonly string[],
    action: NativeMailAction,
    folderHint?: string,
    destination?: string,
    copyNotes?: CopyNotes,
  ): Promise<readonly NativeMoveResult[]>
  /** With the time of the user's click, mail that arrived later stays unread. */
  markFolderRead(folder: string, clickedAtMs?: number): Promise<void>

  /**
   * Oldest first. `memberIds` are the members that the local index knows. Those of `storedIds` come without
   * their text.
   */
  thread(
    threadId: string,
    sourceFolder?: string,
    priority?: MailPriority,
    memberIds?: readonly string[],
    storedIds?: readonly string[],
  ): Promise<readonly DecodedEmail[]>
  /** Returns the members of the conversation that were filed in the folder before these messages. */
  findEarlierMembers(threadId: string, folder: string, refs: readonly string[]): Promise<readonly string[]>
  /** Files the copy in Sent, or in the trash if the user has already deleted the message. */
  appendSent(raw: Buffer, messageId: string, role?: 'sent' | 'trash'): Promise<'existing' | 'appended'>
  /** Returns the Message-ID of that copy. */
  findProviderSentCopy(probe: SentCopyProbe): Promise<string | null>

  /**
   * Call this after the network was away: the next operation then connects again instead of waiting for an
   * answer on a dead connection.
   */
  dropFreeConnections(): void
  /** Closes the connections for good. Operations that are still waiting fail with "closed". */
  close(): void
}>
