// What the service keeps of a plan until the user signs out, and what moving its mail needs.

import type { AwaitedMoves } from '#main/mail/mailbox/changes/batch-actions.ts'
import type { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import type { TidyPlan, TidyProgressEvent } from '#shared/mail/tidy.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import type { Log } from '#shared/types/log.ts'
import type { NewFolder } from '#shared/types/mail-changes.ts'

export type StoredTidyPlan = Readonly<{
  plan: TidyPlan & Required<Pick<TidyPlan, 'destinationFolders'>>
  accountEmail: string
  /** The messages that lie in each folder, or are on their way there, because of this plan. */
  applied: Map<string, readonly string[]>
  /** The real folders in place of new ones, by the id that those have in the plan. */
  created: Map<string, Folder>
}>

export type TidyMove = Readonly<{
  targetFolderId: string
  items: readonly Readonly<{ emailId: string; accountId: string; accountEmail: string; folderId: string }>[]
  source: string
  timeoutMs: number
}>

type TrackTidy = typeof MailTelemetry.oneClickTidy

export type TidyMoving = Readonly<{
  getAccount: (accountId: string) => Account | undefined
  canCreateFolder: (account: Account) => boolean
  createFolder: (folder: NewFolder) => Promise<Folder>
  /** Answers what the servers have said, or when the time is up. */
  moveBatch: (move: TidyMove) => Promise<AwaitedMoves>
  /** Fails once the plan is forgotten: the mailbox that is open then may be another user's. */
  assertKept: (stored: StoredTidyPlan) => void
  pushProgress: (event: TidyProgressEvent) => void
  track: TrackTidy
  log: Log
}>

type FolderMove = Readonly<{
  emailIds: readonly string[]
  from: string
  to: string
  /** Earlier mail of the plan still waits for its server, and this waits behind it. */
  isHeldUp: boolean
}>

const APPLY_WAIT_MS = 30_000

export const moveTidied = (
  { moveBatch, assertKept }: TidyMoving,
  stored: StoredTidyPlan,
  { emailIds, from, to, isHeldUp }: FolderMove,
): Promise<AwaitedMoves> => {
  assertKept(stored)
  const { accountEmail, plan } = stored
  const place = { accountId: plan.accountId, accountEmail, folderId: from }
  return moveBatch({
    targetFolderId: to,
    items: emailIds.map(emailId => ({ emailId, ...place })),
    source: 'one_click_tidy',
    timeoutMs: isHeldUp ? 0 : APPLY_WAIT_MS,
  })
}
