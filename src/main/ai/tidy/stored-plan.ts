// What the service keeps of a plan until the user signs out, and what is needed to move its mail.

import type { AwaitedMoves } from '#main/mail/mailbox/changes/batch-actions.ts'
import type { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import type { TidyPlan, TidyProgressEvent } from '#shared/mail/tidy.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import type { Log } from '#shared/types/log.ts'
import type { NewFolder } from '#shared/types/mail-changes.ts'

export type StoredTidyPlan = Readonly<{
  plan: TidyPlan & Required<Pick<TidyPlan, 'destinationFolders'>>
  accountEmail: string
  /** The messages that this plan has moved, or is moving, to each folder. */
  applied: Map<string, readonly string[]>
  /** The real folders that were created for new ones, by their ids in the plan. */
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
  /** Returns the servers' results, or what is known when the time is up. */
  moveBatch: (move: TidyMove) => Promise<AwaitedMoves>
  /** Throws once the plan is cleared, because the open mailbox may belong to another user then. */
  assertKept: (stored: StoredTidyPlan) => void
  pushProgress: (event: TidyProgressEvent) => void
  track: TrackTidy
  log: Log
}>

type FolderMove = Readonly<{
  emailIds: readonly string[]
  from: string
  to: string
  /** True when earlier mail of the plan still waits for its server, so that this has to wait too. */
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
