// The actions that one file of the store offers to the others. Files call each other in circles (a load refreshes the
// counts, a starved page loads again), so they go through `store.actions` and import no neighbour.

import type { Account } from '#shared/types/account.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { OauthReturn } from '#shared/types/oauth-return.ts'
import type { BulkMailItem, ChangeTarget, ListChange } from './change-types.ts'
import type { ListTarget } from './state.ts'

export type ProbeOptions = Readonly<{
  /** Without them it asks the accounts that are not known yet. */
  accountIds?: readonly string[]
  /** Counts a change that the user has just made. */
  force?: boolean
}>

export type SharedActions = Readonly<{
  loadMoreEmails(reason: string): Promise<void>
  resetOlderPages(): void
  /** Appends one page from the cache. */
  loadWindowDown(): Promise<void>
  resetWindowLane(): void
  clearListState(): void
  reloadListFromCache(): Promise<void>
  settleFirstSync(ok: boolean): Promise<void>
  handleEmailGone(emailId: string, kind: 'removed' | 'unmapped'): void

  clearSelection(): void
  fetchThreadMembers(
    threadId: string,
    accountId: string,
    options?: Readonly<{ folderId?: string }>,
  ): Promise<readonly EmailRow[]>
  cacheThreadMembers(threadId: string, members: readonly EmailRow[]): void
  cacheExpandedThread(threadId: string, members: readonly EmailRow[]): void
  listedThreadIds(): ReadonlySet<string>
  loadLocalThreadMembers(threadId: string, accountId: string): Promise<void>
  refreshCachedThreads(accountId: string): Promise<void>
  loadThreadAttachments(threadId?: string | null, accountId?: string | null): Promise<void>
  invalidateThread(threadId: string): void
  forgetThread(threadId: string): void
  renderedThreadIds(): ReadonlySet<string>
  invalidateAllThreads(): void
  clearUnreadStickySession(): void

  loadScheduled(): Promise<void>
  loadSnoozed(): Promise<void>
  probeScheduledVisibility(): Promise<void>
  showScheduledPictures(email: EmailRow): Promise<void>
  probeSnoozedVisibility(options?: ProbeOptions): Promise<void>
  recountSnoozed(accountIds: Iterable<string>): void
  refreshResurfaced(): Promise<void>

  refreshFolderStats(): Promise<void>
  showLocalInboxUnread(): void
  refreshLocalCounts(accountIds: Iterable<string>): void
  refreshFailedDraftIds(): Promise<void>
  scheduleUnreadCountsRefresh(): void
  persistHasNewMail(hasNewMail: boolean): void

  reconcileActiveSelection(accounts: readonly Account[], isBoot?: boolean): void
  reconcilePromoProjection(accounts: readonly Account[]): readonly Account[]
  activeViewListTarget(): ListTarget | null
  syncEventMatchesActiveView(accountId: string, folderId: string): boolean
  notifyMailBindFailed(outcome: OauthReturn): void
  notifyAliasMerged(outcome: OauthReturn): void

  noteUnreadStickyRead(emailId: string, threadId: string | null): void
  noteFlaggedStickyUnflag(emailId: string, threadId: string | null): void
  resolveSelected(): ChangeTarget | null
  buildBulkItems(emailIds: readonly string[]): readonly BulkMailItem[]
  findSourceFolderId(row: EmailRow): string | undefined
  withoutMailElsewhere(emailIds: readonly string[]): readonly string[]
  /**
   * Null when it has failed, which the user has been told, or when the user has signed out meanwhile. A refusal is
   * explained in a toast.
   */
  attemptChange<Answer>(operation: ListChange, change: () => Promise<Answer>): Promise<Answer | null>
  /** The same, but the list's error line tells every failure. */
  attemptListChange<Answer>(operation: ListChange, change: () => Promise<Answer>): Promise<Answer | null>
  reportActionError(error: unknown): void
  reportListError(operation: ListChange, error: unknown): void
}>
