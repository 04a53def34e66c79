/*
 * Builds the state that the cache operations share: the database proxy, a clock, and records kept
 * in memory. Operations given the same context see each other's changes, such as a removed account
 * or a loading list. The records start empty with each new context.
 */
import type { EmailRow } from '#shared/types/email.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import { DEFAULT_CONFIG } from '../../tuning.ts'
import { createAccountLeases } from './account-leases.ts'
import { createBodyLru } from './body-lru.ts'
import { createRecentDeletions } from './recent-deletions.ts'

/** A message to be written. Fields that are absent stay as they are stored. */
export type WrittenEmail = Partial<EmailRow> & Pick<EmailRow, 'id'>

export type ListRuntime = Readonly<{ isLoading: boolean; loadMoreFailures: number; lastFailureAt: number }>

export type CacheCollaborators = Readonly<{ storage: SqliteStorageProxy; now?: () => number }>

export const createCacheContext = ({ storage, now = Date.now }: CacheCollaborators) => ({
  storage,
  now,
  leases: createAccountLeases(),
  bodies: createBodyLru(DEFAULT_CONFIG.bodyLruSize),
  recentDeletions: createRecentDeletions(now),
  /** Keyed by `toListKey`. */
  listRuntime: new Map<string, ListRuntime>(),
  /** Accounts whose mail is being deleted. */
  unfinishedRemovals: new Set<string>(),
})

export type CacheContext = Readonly<ReturnType<typeof createCacheContext>>

/**
 * The slash ends the account id, so an empty folder id gives a prefix for all its lists: `a/`
 * matches `a/INBOX` but not `ab/INBOX`.
 */
export const toListKey = (accountId: string, folderId: string): string => `${accountId}/${folderId}`
