// Tidying: the assistant plans into which of the user's folders the loose mail of one folder belongs. The user corrects
// the plan, has the mail moved, and can take that back.

import { cutText } from '#shared/text/cut.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'

/** How far back to look, each until now. In the order in which they are offered. */
export const TIDY_SCOPES = ['today', 'week', 'month', 'year'] as const

export type TidyScope = (typeof TIDY_SCOPES)[number]

export const TIDY_FOLDER_NAME_MAX = 64
export const TIDY_MAX_NEW_FOLDERS = 5

/** The assistant judges this many at once, so a plan's progress advances in such steps. */
export const TIDY_MAX_EMAILS_PER_REQUEST = 40

/** Empty for a name that is none. */
export const cleanTidyFolderName = (typed: string): string =>
  cutText(typed.trim(), TIDY_FOLDER_NAME_MAX).trim()

/** Mail that lies in none of the user's folders yet. `capped`: there may be more than `count`. */
export type TidyScopeCount = Readonly<{ scope: TidyScope; count: number; capped: boolean }>

export type TidyCounts = Readonly<{
  /** One for each scope, in their order. */
  counts: readonly TidyScopeCount[]
  /** The folders that mail could go to. */
  candidateFolderCount: number
}>

export type TidyPlanRequest = AccountFolder &
  Readonly<{
    scope: TidyScope
    /** Folders that the user would like to have. They are made when the plan is applied. */
    newFolderNames: readonly string[]
    /** Chosen by the caller. Comes back with the progress, and cancels the plan. */
    requestId: string
  }>

export type TidyPlanEmail = Readonly<{ emailId: string; subject: string; from: string }>

export type TidyPlanGroup = Readonly<{
  folderId: string
  folderName: string
  isNew?: true
  /** `probability`: how sure the assistant is, when it says so. */
  emails: readonly (TidyPlanEmail & Readonly<{ probability: number | null }>)[]
}>

/** `isNew`: applying the plan makes it. Its id is a placeholder until then. */
export type TidyDestination = Readonly<{ id: string; name: string; isNew?: true }>

/** Why the assistant does not sort this mail: the user may not use it, has used it up, or it is still being set up. */
export type TidyBlockReason = 'access' | 'quota' | 'not_ready'

export type TidyPlan = Readonly<{
  planId: string
  accountId: string
  sourceFolderId: string
  scope: TidyScope
  /** The largest first. */
  groups: readonly TidyPlanGroup[]
  /** No folder fits them. */
  unsure: readonly TidyPlanEmail[]
  classified: number
  /** The scope holds more mail than one plan takes. */
  hasMore: boolean
  /** Wanted names that no mail may be filed under, such as "Trash". */
  rejectedFolderNames?: readonly string[]
  blocked?: TidyBlockReason
  /** Every folder that was considered, also those without a group. Only a plan that can be applied has them. */
  destinationFolders?: readonly TidyDestination[]
}>

export type TidySelection = Readonly<{ folderId: string; emailIds: readonly string[] }>

export type TidyApplyRequest = Readonly<{
  planId: string
  /** Any e-mail of the plan may go to any of its destinations. */
  selections: readonly TidySelection[]
  /** Without one there is no progress. */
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
  /** The servers have not answered yet. These moves go on. */
  pending: number
  failed: readonly TidyFailure[]
  createdFolders: number
  /** Where mail has gone, the largest first. `count` includes what is pending. */
  destinations: readonly Readonly<{ folderName: string; count: number; folderId: string }>[]
}>

/** All zero when there is nothing to take back. What has failed can be tried again. */
export type TidyUndoResult = Readonly<{ planId: string; restored: number; failed: number; pending: number }>

export type TidyProgressEvent =
  | Readonly<{ requestId: string; phase: 'classifying'; done: number; total: number }>
  /** After each destination, with its numbers. `done` and `total` count destinations. */
  | Readonly<{
      requestId: string
      phase: 'moving'
      planId: string
      /** As in the plan, also for a folder that has just been made. */
      folderId: string
      folderName: string
      moved: number
      failed: number
      pending: number
      done: number
      total: number
    }>
