// What a window asks with when it opens a message or reads a conversation.

/** The list from which the user reads. */
export type FolderContext = Readonly<{
  /** The id of a folder, or a folder key such as "trash". */
  folderId?: string | undefined
  folderWellKnownName?: string | undefined
}>

type MessageReference = FolderContext & Readonly<{ emailId: string; accountId: string }>

export type OpenEmailQuery = MessageReference &
  Readonly<{
    threadId?: string | undefined
    /** True when absent. False spares the server the conversation. */
    conversationView?: boolean | undefined
  }>

export type ReadEmailQuery = MessageReference &
  Readonly<{
    /** These three belong to a post of a group mailbox. */
    groupId?: string | undefined
    conversationId?: string | undefined
    groupDisplayName?: string | undefined
    /** The server's id of a draft. By it the draft is found when another device has given it another message. */
    draftId?: string | undefined
    /** Never asks the server, and answers with whatever body is stored. */
    cacheOnly?: boolean | undefined
    /** Asks the server even when a body is stored. */
    forceRemote?: boolean | undefined
    /** Finds an IMAP message also by the id that it had before the user moved it. Without it a draft in the trash is gone. */
    followsMoves?: boolean | undefined
    /** For a read that follows `onEmailDetailUpdated`: another refresh could bring that event again, without end. */
    skipSilentRefresh?: boolean | undefined
  }>

export type ThreadQuery = FolderContext & Readonly<{ accountId: string; threadId: string }>

export type LocalThreadQuery = ThreadQuery & Readonly<{ headersOnly?: boolean | undefined }>

/** Address and platform are null for an account that is no longer registered. */
export type LocatedAccount = Readonly<{
  accountId: string
  accountEmail: string | null
  platform: string | null
}>

/** Without an account `folderId` is a folder key, and the folders of all accounts count. */
export type FolderStatsQuery = Readonly<{ accountId?: string | undefined; folderId: string }>

export type FolderStats = Readonly<{ unread: number; flagged: number }>
