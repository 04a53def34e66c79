// The parameters and results of the e-mail store's changes.

import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { InboxLabel, MessageRef, RemovalReceipt } from '#shared/types/mail-changes.ts'

/** The control with which the user has acted, for the usage events. */
export type ActionSource = 'toolbar' | 'shortcut' | 'context_menu' | 'drag'

export type ChangeTarget = Readonly<{ row: EmailRow; account: Account }>

/** `folderId` is the folder that a message is removed from. Without it the removal cannot be undone. */
export type BulkMailItem = MessageRef & Readonly<{ draftId?: string; messageId?: string; folderId?: string }>

export type RemovalUndoItem = MessageRef & InboxLabel & Readonly<{ restoreFolderId?: string }>

/** `folderId` is the folder that the message has left. */
export type SpamActionItem = MessageRef & Readonly<{ folderId?: string | undefined }>

/** `failedIds` have stayed where they were. A move has no `opIds`: its undo is another move. */
export type BulkRemovalReceipt = RemovalReceipt & Readonly<{ failedIds?: readonly string[] }>
