// Tidying: the assistant proposes to which of the user's folders the loose mail of one folder belongs. The
// user corrects the plan, has the mail moved, and can take that back.

import { cutText } from '#shared/text/cut.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'

/** How far back to look, in the order in which the choices are offered. */
export const TIDY_SCOPES = ['today', 'week', 'month', 'year'] as const

export type TidyScope = (typeof TIDY_SCOPES)[number]

export const TIDY_FOLDER_NAME_MAX = 64
export const TIDY_MAX_NEW_FOLDERS = 5

/** The assistant judges this many e-mails at once, so a plan's progress advances in such steps. */
export const TIDY_MAX_EMAILS_PER_REQUEST = 40

/** Returns an empty text when nothing is left of the name. */
export const cleanTidyFolderName = (typed: string): string =>
  cutText(typed.trim(), TIDY_FOLDER_NAME_MAX).trim()

/** Mail that is in none of the user's folders yet. `capped` means that there may be more than `count`. */
export type TidyScopeCount = Readonly<{ scope: TidyScope; count: number; capped: boolean }>

export type TidyCounts = Readonly<{
  /** One count for each scope, in their order. */
  counts: readonly TidyScopeCount[]
  /** How many folders the mail could go to. */
  candidateFolderCount: number
}>

export type TidyPlanRequest = AccountFolder &
  Readonly<{
    scope: TidyScope
    /** Folders that the user would like to have. They are created when the plan is applied. */
    newFolderNames: readonly string[]
    /** An id that the caller makes up. It comes back with the progress, and cancels the plan. */
    requestId: string
  }>

export type TidyPlanEmail = Readonly<{ emailId: string; subject: string; from: string }>

export type TidyPlanGroup = Readonly<{
  folderId: string
  folderName: string
  isNew?: true
  /** `probability` is how sure the assistant is, if known. */
  emails: readonly (TidyPlanEmail & Readonly<{ probability: number | null }>)[]
}>

/**
 * A folder to which mail can go. With `isNew` it is created when the plan is applied, and its id is a
 * placeholder until then.
 */
export type TidyDestination = Readonly<{ id: string; name: string; isNew?: true }>

/**
 * Why the assistant does not sort this mail: the user has no access, has used up the quota, or the assistant
 * is still being set up.
 */
export type TidyBlockReason = 'access' | 'quota' | 'not_ready'

export type TidyPlan = Readonly<{
  planId: string
  accountId: string
  sourceFolderId: string
  scope: TidyScope
  /** Groups of mail by folder, the largest first. */
  groups: readonly TidyPlanGroup[]
  /** Mail for which no folder fits. */
  unsure: readonly TidyPlanEmail[]
  classified: number
  /** Whether the scope holds more mail than one plan takes. */
  hasMore: boolean
  /** Names that the user wanted and that are reserved, such as "Trash". */
  rejectedFolderNames?: readonly string[]
  blocked?: TidyBlockReason
  /** Every folder that was considered, also those without a group. Only in a plan that can be applied. */
  destinationFolders?: readonly TidyDestination[]
}>

export type TidySelection = Readonly<{ folderId: string; emailIds: readonly string[] }>

export type TidyApplyRequest = Readonly<{
  planId: string
  /** Any e-mail of the plan may go to any of its destinations. */
  selections: readonly TidySelection[]
  /** Without an id no progress is sent. */
  requestId?: string
}>

export type TidyFailure = Readonly<{
  emailId: string
  /** Empty when there is no such folder. */
  folderId: string
  reason: 'reserved_folder_name' | 'create_folder_failed' | 'enqueue_failed' | 'unsupported' | 'rejected'
}>

export type TidyApplyResult = Readonly<{
  planId: string
  moved: number
  /** Moves that the servers have not answered yet. They go on. */
  pending: number
  failed: readonly TidyFailure[]
  createdFolders: number
  /** The folders that got mail, the largest first. `count` includes what is pending. */
  destinations: readonly Readonly<{ folderName: string; count: number; folderId: string }>[]
}>

/** All numbers are zero when there is nothing to take back. What has failed can be tried again. */
export type TidyUndoResult = Readonly<{ planId: string; restored: number; failed: number; pending: number }>

export type TidyProgressEvent =
  | Readonly<{ requestId: string; phase: 'classifying'; done: number; total: number }>
  /** Sent after each destination, with its numbers. `done` and `total` count destinations. */
  | Readonly<{
      requestId: string
      phase: 'moving'
      planId: string
      /** The id in the plan, also for a folder that has just been created. */
      folderId: string
      folderName: string
      moved: number
      failed: number
      pending: number
      done: number
      total: number
    }>
