// Events that the mail service sends to the windows.

import type { ProviderKind } from '#shared/mail/account-ids.ts'
import type { Account } from './account.ts'

export type AccountsUpdate = Readonly<{
  /** All accounts in display order. */
  accounts?: readonly Account[]
  /** "server" when a request to the backend has ended, successfully or not. */
  source?: 'server'
  /** The folder that the user has just created, and its account. */
  createdFolderId?: string
  createdFolderAccountId?: string
  /** Set when other mail raises notifications from now on. */
  reason?: 'notification_scope'
}>

export type AccountsRefresh = Readonly<{
  /** Whether the server has answered. */
  refreshed: boolean
  /** Epoch milliseconds of the server's last answer. Absent before the first. */
  refreshedAt?: number
}>

export type EmailsUpdate = Readonly<{
  accountId: string
  /** Null for the whole account. */
  folderId: string | null
  /** Limits an event for the whole account to the folders that a change has touched. */
  folderIds?: readonly string[]
}>

export type FolderSyncStart = Readonly<{ accountId: string; folderId: string }>

/**
 * `ok` is true only after a pass that reached the server. Without a `changeCount`, assume that something
 * changed.
 */
export type FolderSyncEnd = FolderSyncStart &
  Readonly<{ ok: boolean; newThreadCount?: number; changeCount?: number }>

/** Reason of an outage that lasts until the server, or its name in the settings, changes. */
export const INVALID_CERTIFICATE = 'invalid_certificate'

export type ProviderHealthSnapshot = Readonly<{
  /** Accounts in the order in which they became degraded. */
  degraded: readonly Readonly<{
    accountId: string
    provider: ProviderKind | 'unknown'
    state: 'degraded'
    reason: string
    since: number
    lastOkAt: number | null
  }>[]
}>
