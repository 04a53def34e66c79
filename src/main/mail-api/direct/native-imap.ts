// One IMAP mailbox, connected from this device: what can be asked of it, and what it answers.

import type { CopyAttempt } from '#shared/types/op-queue.ts'
import type { DecodedEmail } from './mime/decoded-email.ts'
import type { MailCredentials } from './runtime/mail-credentials.ts'
import type { NativeSmtp } from './smtp/native-smtp.ts'

/** The user waits for "foreground"; "background" is sync work, "prefetch" the warming of bodies. */
export type MailPriority = 'foreground' | 'background' | 'prefetch'

/** A folder as the server lists it. */
export type ImapFolder = Readonly<{
  /** The full name, and the id of the folder. */
  path: string
  /** The last component of the path. */
  name: string
  /** Empty on a server without a hierarchy. */
  delimiter: string
  /** The attributes, with those of special use such as \Sent. */
  flags: ReadonlySet<string>
  status?: Readonly<{ unseen?: number | undefined; messages?: number | undefined }> | undefined
  /** Its UIDVALIDITY, where the server tells it in the list. */
  validity?: number | undefined
}>

export type NativeListParams = Readonly<{
  folderId?: string | undefined
  limit?: number | undefined
  includeBody?: boolean | undefined
  syncToken?: string | undefined
  pageToken?: string | undefined
  /** A day "YYYY-MM-DD", or an instant. */
  beforeDate?: string | undefined
  afterDate?: string | undefined
  filters?: Readonly<{ unread?: boolean; flagged?: boolean }> | undefined
  query?: string | undefined
  /**
   * For a page that lowers a list's floor: it also brings mail that was filed earlier and is newer than its oldest, and
   * mail that is dated before `beforeDate` and has arrived after it.
   */
  fillsGaps?: boolean | undefined
  priority?: MailPriority | undefined
  signal?: AbortSignal | undefined
}>

type AbsenceOptions = Readonly<{
  /** In the background unless told otherwise. */
  priority?: MailPriority
  /** Also counts mail that has only left the window which the provider shows. */
  countsHidden?: boolean
}>

export type NativeListPage = Readonly<{
  emails: readonly DecodedEmail[]
  /** Of the whole folder. */
  total: number
  hasMore: boolean
  syncToken: string
  pageToken: string | null
  /** Messages that the folder has lost since the given sync token. */
  deleted: readonly string[]
  uidvalidity: number
  /** With `fillsGaps`, when a gap is left: the page is complete down to this date only. */
  floorMs?: number
}>

export type NativeAttachment = Readonly<{ content: Buffer; mimeType: string; filename: string }>

export type NativeMailAction =
  | 'mark_read'
  | 'mark_unread'
  | 'star'
  | 'unstar'
  /** For good. */
  | 'delete'
  | 'archive'
  | 'trash'
  | 'junk'
  | 'inbox'
  | 'move'

export type NativeMoveResult = Readonly<{
  sourceId: string
  /** Absent when the server did not tell it: the next sync of the destination brings the message. */
  destinationId?: string
  destinationFolder: string
  /** False for a message that was in the destination already. */
  didMove: boolean
}>

/**
 * Where a move notes its copy, so that another attempt finds it, even after the application has ended in between. And what
 * finds a message again that has another id by now.
 */
export type CopyNotes = Readonly<{
  messageIdOf(ref: string): Promise<string | undefined>
  earlier: CopyAttempt | undefined
  /** Never fails. */
  note(attempt: CopyAttempt): Promise<unknown>
}>

/** Tells the copy that a relay filed by itself, under a Message-ID of its own. */
export type SentCopyProbe = Readonly<{
  subject: string
  /** The addresses in To and Cc. */
  recipients: readonly string[]
  sentAtMs: number
}>

/** A `ref` is the id of a message. Where no priority is given, the user waits. */
export type NativeImap = Readonly<{
  credentials: MailCredentials
  /** Reads and files through this session, and closes with it. */
  smtp: NativeSmtp

  /** At most a minute old, and fresh after every change that was made here. */
  folders(priority?: MailPriority): Promise<readonly ImapFolder[]>
  /** The next list is a new one. */
  forgetFolders(): void
  /** Answers the path of the new folder. */
  createFolder(name: string, parent?: string): Promise<string>
  /** The path of the folder that holds a role such as "trash". It is created when there is none. */
  destination(role: string): Promise<string>
  /** The path of the folder that a message id belongs to. */
  resolveFolder(ref: string, folderHint?: string, priority?: MailPriority): Promise<string>

  /** A page, newest first; with a sync token what has changed since, oldest first. */
  list(params: NativeListParams): Promise<NativeListPage>
  /** The messages of the inbox above a UID, in the background. Without bodies unless asked. */
  since(uid: number, uidvalidity: number, includeBody?: boolean): Promise<NativeListPage>
  /** Those of the messages that the folder no longer holds. */
  absentFrom(folder: string, refs: readonly string[], options?: AbsenceOptions): Promise<readonly string[]>

  read(ref: string, folderHint?: string, priority?: MailPriority): Promise<DecodedEmail>
  raw(ref: string): Promise<Buffer>
  /** `part` is the id of an attachment, a MIME part number such as "1.2". */
  attachment(ref: string, part: string): Promise<NativeAttachment>
  /** The ids of a message in all folders that hold it, folder by folder. For one that another program has moved. */
  findInFolders(rfcMessageId: string): AsyncIterable<string>

  /**
   * Only moves have results, and marks of mail that has another id by now. Folder by folder: after a failure the earlier
   * folders stay changed.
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

  /** Oldest first. `memberIds` are the members that the local index knows. */
  thread(
    threadId: string,
    sourceFolder?: string,
    priority?: MailPriority,
    memberIds?: readonly string[],
  ): Promise<readonly DecodedEmail[]>
  /** The members of the conversation that were filed in the folder before these. */
  findEarlierMembers(threadId: string, folder: string, refs: readonly string[]): Promise<readonly string[]>
  /** In Sent, unless the user has thrown the message away already. */
  appendSent(raw: Buffer, messageId: string, role?: 'sent' | 'trash'): Promise<'existing' | 'appended'>
  /** The Message-ID of that copy. */
  findProviderSentCopy(probe: SentCopyProbe): Promise<string | null>

  /** After the network was away: the next operation connects anew, and does not wait for an answer on a dead line. */
  dropFreeConnections(): void
  /** Ends the connections for good. Operations that still wait fail with "closed". */
  close(): void
}>
