// What the mailbox service tells the windows.

import type { ProviderKind } from '#shared/mail/account-ids.ts'
import type { Account } from './account.ts'

export type AccountsUpdate = Readonly<{
  /** All of them, in display order. */
  accounts?: readonly Account[]
  /** "server": a request to the backend has settled, well or not. */
  source?: 'server'
  /** The folder that the user has just created, and the account that has it. */
  createdFolderId?: string
  createdFolderAccountId?: string
  /** Which mail raises a notification has changed. */
  reason?: 'notification_scope'
}>

export type AccountsRefresh = Readonly<{
  /** The server has answered. */
  refreshed: boolean
  /** Epoch milliseconds of its last answer; absent before the first. */
  refreshedAt?: number
}>

export type EmailsUpdate = Readonly<{
  accountId: string
  /** Null for the whole account. */
  folderId: string | null
  /** Narrows an event for the whole account to the folders that a change has touched. */
  folderIds?: readonly string[]
}>

export type FolderSyncStart = Readonly<{ accountId: string; folderId: string }>

/** `ok` only after a pass that reached the server. Without a `changeCount`, assume that something changed. */
export type FolderSyncEnd = FolderSyncStart &
  Readonly<{ ok: boolean; newThreadCount?: number; changeCount?: number }>

/** The reason of an outage that lasts until the server, or its name in the settings, is another one. */
export const INVALID_CERTIFICATE = 'invalid_certificate'

export type ProviderHealthSnapshot = Readonly<{
  /** In the order in which they became degraded. */
  degraded: readonly Readonly<{
    accountId: string
    provider: ProviderKind | 'unknown'
    state: 'degraded'
    reason: string
    since: number
    lastOkAt: number | null
  }>[]
}>
