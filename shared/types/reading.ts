// Requests to open a message or to read a conversation.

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
    /** Counts as true when absent. With false the server need not read the conversation. */
    conversationView?: boolean | undefined
  }>

export type ReadEmailQuery = MessageReference &
  Readonly<{
    /** Only for a post of a group mailbox, as are the next two. */
    groupId?: string | undefined
    conversationId?: string | undefined
    groupDisplayName?: string | undefined
    /** The server's id of a draft. It finds the draft when another device has given it another message. */
    draftId?: string | undefined
    /** Never asks the server, and returns whatever body is stored. */
    cacheOnly?: boolean | undefined
    /** Asks the server even when a body is stored. */
    forceRemote?: boolean | undefined
    /**
     * Also finds an IMAP message by the id that it had before the user moved it. Without it a draft in the
     * trash counts as gone.
     */
    followsMoves?: boolean | undefined
    /**
     * Set for a read that follows `onEmailDetailUpdated`: another refresh could send that event again,
     * without end.
     */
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
