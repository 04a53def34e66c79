// Files the loose mail of a folder into the user's own folders. First a plan is made, and nothing is moved until the
// user applies it.

import { randomUUID } from 'node:crypto'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import {
  TIDY_MAX_EMAILS_PER_REQUEST,
  type TidyApplyRequest,
  type TidyApplyResult,
  type TidyCounts,
  type TidyPlan,
  type TidyPlanRequest,
  type TidyProgressEvent,
  type TidyUndoResult,
} from '#shared/mail/tidy.ts'
import { bucketCount } from '#shared/telemetry/values.ts'
import type { Account } from '#shared/types/account.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import { applyTidyPlan } from './apply.ts'
import { buildTidyPlan, type ListLocal, type Planning } from './build-plan.ts'
import { allTidyDestinations, normalizeFolderNames, planDestinations } from './destinations.ts'
import { countByScope, earliestWindowStart, TIDY_WINDOW_MAX } from './scope-window.ts'
import type { StoredTidyPlan, TidyMoving } from './stored-plan.ts'
import { isOneClickTidyEnabled } from './tidy-gate.ts'
import { undoTidyPlan } from './undo.ts'

type Options = BackendAccess &
  Pick<TidyMoving, 'getAccount' | 'canCreateFolder' | 'createFolder' | 'moveBatch'> &
  Readonly<{ listLocal: ListLocal; onProgress: (event: TidyProgressEvent) => void }>

/** A plan, and the last change that was requested for it. */
type KeptPlan = { readonly stored: StoredTidyPlan; lastChange: Promise<unknown> }

const log = taggedLog('[OneClickTidy]')
const track = MailTelemetry.oneClickTidy

/**
 * Not exported, so code outside this module can recognize it only by its name or message.
 */
class TidyGateError extends Error {
  constructor() {
    super('tidy_not_enabled')
    this.name = 'TidyGateError'
  }
}

/** Thrown when the plan was cancelled. */
export class TidyCancelledError extends Error {
  constructor() {
    super('cancelled')
    this.name = 'TidyCancelledError'
  }
}

/**
 * Keeps plans in memory between the call that makes them and those that apply or undo them. A plan
 * is built from local mail and the folder tree, stored under its id, and then handed to the moving
 * code together with what earlier changes recorded. A plan stays until `reset`, so it can be
 * applied again after an undo.
 */
export class OneClickTidyService {
  readonly #options: Options
  readonly #moving: TidyMoving
  /**
   * Holds only finished plans that have destination folders. One that is still being made is not
   * listed here, so clearing the map does not stop it.
   */
  readonly #plans = new Map<string, KeptPlan>()
  readonly #cancelledRequests = new Set<string>()
  /** Increases when the user's plans are cleared, which ends those that are being made. */
  #generation = 0

  constructor(options: Options) {
    this.#options = options
    this.#moving = {
      ...options,
      log,
      track,
      // Lets a running change find out that its plan has been cleared. `ensureFolder` calls this
      // before it creates anything, so a sign-out in the middle of an apply prevents further new
      // folders.
      assertKept: ({ plan }) => void this.#requirePlan(plan.planId),
      pushProgress: event => this.#pushProgress(event),
    }
  }

  /** Counts the mail on this device. */
  async counts({ accountId, folderId }: AccountFolder): Promise<TidyCounts> {
    await requireGate()
    const candidates = allTidyDestinations(this.#requireAccount(accountId).folders, folderId)
    // Read once, so that the listing and the counting use the same periods even if midnight passes
    // in between.
    const now = Date.now()
    // Mail that is also in one of the candidate folders counts as filed and is excluded. The
    // window reaches back to the earliest period, so one listing serves all the counts.
    const { emails, capped } = await this.#options.listLocal({
      accountId,
      folderId,
      sinceTs: earliestWindowStart(now),
      limit: TIDY_WINDOW_MAX,
      excludeFolderIds: candidates.map(({ id }) => id),
    })
    const counts = countByScope(emails, capped, now)
    const words = counts.map(({ scope, count }) => `${scope}:${count}`).join(' ')
    log.info(`counts account_id:${accountId} ${words}`, { capped, folders: candidates.length })
    return { counts, candidateFolderCount: candidates.length }
  }

  /** Makes a plan without moving anything. Throws `TidyCancelledError` after `cancel` and `reset`. */
  async plan(request: TidyPlanRequest): Promise<TidyPlan> {
    const { accountId, folderId, requestId } = request
    // Must be read before the first `await`: a `reset` during the gate check would otherwise go
    // unnoticed.
    const generation = this.#generation
    try {
      await requireGate()
      const account = this.#requireAccount(accountId)
      const candidates = allTidyDestinations(account.folders, folderId)
      const names = normalizeFolderNames(request.newFolderNames)
      const canCreate = this.#options.canCreateFolder(account)
      // Without support for new folders, no typed name is planned and all of them are reported as
      // rejected, even one that matches an existing folder. That folder can still be chosen as an
      // ordinary candidate.
      const { destinations, rejectedNames } = planDestinations(account, candidates, canCreate ? names : [])
      // The `await` matters: without it, `finally` would forget a cancellation while the plan is
      // still being made.
      return await this.#makePlan({
        ...request,
        planId: randomUUID(),
        account,
        destinations,
        rejectedNames: canCreate ? rejectedNames : names,
        filedFolderIds: candidates.map(({ id }) => id),
        listLocal: this.#options.listLocal,
        backend: this.#options,
        now: Date.now(),
        log,
        // Two things end a plan: a `reset`, which affects all that are under way, and a `cancel`
        // of this request.
        isCancelled: () => generation !== this.#generation || this.#cancelledRequests.has(requestId),
        pushProgress: event => this.#pushProgress(event),
      })
    } finally {
      this.#cancelledRequests.delete(requestId)
    }
  }

  /** Does nothing for an unknown id. The backend is not told, but its answer is ignored. */
  cancel(requestId: string): void {
    // The id is only noted here. The plan stops when it next asks `isCancelled`.
    this.#cancelledRequests.add(requestId)
  }

  apply({ planId, ...request }: TidyApplyRequest): Promise<TidyApplyResult> {
    // The plan is looked up when the change gets its turn, not when it is requested.
    return this.#change(planId, stored => applyTidyPlan(this.#moving, stored, request))
  }

  undo(planId: string): Promise<TidyUndoResult> {
    return this.#change(planId, stored => undoTidyPlan(this.#moving, stored))
  }

  /** Called at every sign-out, because plans refer to the user's mail. */
  reset(): void {
    // Clearing the two collections would not reach plans still being made. The new generation
    // makes their `isCancelled` return true, so they are not stored for the next user.
    this.#generation += 1
    this.#plans.clear()
    this.#cancelledRequests.clear()
  }

  async #makePlan(planning: Planning): Promise<TidyPlan> {
    const { scope, account, isCancelled, newFolderNames, rejectedNames } = planning
    const startMs = performance.now()
    // The names are normalized again because the rejected ones come from the normalized list. For
    // "Tax", " tax" and a rejected "Sent", that is 2 - 1 = 1; the raw list would give 2.
    track('mail_one_click_tidy_plan_started', {
      scope,
      folder_count_bucket: bucketCount(planning.destinations.length),
      new_folder_count_bucket: bucketCount(
        normalizeFolderNames(newFolderNames).length - rejectedNames.length,
      ),
    })
    try {
      const plan = await buildTidyPlan(planning)
      // Checked once more after the last step, because a plan that was cancelled just before it
      // finished must not be stored.
      if (isCancelled()) throw new TidyCancelledError()
      // A plan without destination folders is returned but not kept, so applying its id fails as
      // unknown.
      if (plan.destinationFolders)
        this.#keep({ ...plan, destinationFolders: plan.destinationFolders }, account)
      reportPlan(plan, startMs)
      return plan
    } catch (error) {
      const reason = error instanceof TidyCancelledError ? 'cancelled' : 'error'
      track('mail_one_click_tidy_plan_failed', { scope, reason, duration_ms: msSince(startMs) })
      throw error
    }
  }

  /**
   * Both maps start empty and are shared by all later changes of the plan. `created` maps
   * placeholder ids to real folders, which keeps a repeated apply from creating them twice.
   */
  #keep(plan: StoredTidyPlan['plan'], { email }: Account): void {
    const stored = { plan, accountEmail: email, applied: new Map(), created: new Map() }
    this.#plans.set(plan.planId, { stored, lastChange: Promise.resolve() })
  }

  /**
   * Runs the changes of a plan one after the other: an undo that is requested twice would otherwise move everything
   * twice.
   */
  async #change<Result>(planId: string, work: (stored: StoredTidyPlan) => Promise<Result>): Promise<Result> {
    await requireGate()
    const kept = this.#requirePlan(planId)
    // Looks the plan up again, since a `reset` may have cleared it while an earlier change was
    // running. There must be no `await` between reading `lastChange` and replacing it, or two
    // calls could follow the same change and run side by side.
    const change = kept.lastChange.then(() => work(this.#requirePlan(planId).stored))
    // The queue swallows the error so that a failed apply does not block the undo after it. The
    // caller still receives the error through `change`.
    kept.lastChange = change.catch(() => undefined)
    return change
  }

  #requirePlan(planId: string): KeptPlan {
    const kept = this.#plans.get(planId)
    if (!kept) throw new Error('Unknown or expired tidy plan')
    return kept
  }

  #requireAccount(accountId: string): Account {
    const account = this.#options.getAccount(accountId)
    if (!account) throw new Error(`Unknown account ${accountId}`)
    return account
  }

  #pushProgress(event: TidyProgressEvent): void {
    try {
      // A listener that throws, for example because its window was closed, costs only this event.
      // The work that reported it goes on.
      this.#options.onProgress(event)
    } catch (error) {
      log.warn('onProgress threw', { msg: error })
    }
  }
}

/**
 * Asked anew for every count, plan, apply and undo, so closing the gate also stops changes to
 * plans that already exist. `cancel` and `reset` do not ask, so they work with the gate closed.
 */
const requireGate = async (): Promise<void> => {
  if (await isOneClickTidyEnabled()) return
  log.warn('refused reason:gate_off')
  throw new TidyGateError()
}

/**
 * Telemetry receives counts in buckets, while the log gets exact counts and ids. Neither gets
 * subjects or folder names.
 */
const reportPlan = (plan: TidyPlan, startMs: number): void => {
  const { planId, accountId, scope, groups, unsure, classified, hasMore } = plan
  const newGroupCount = groups.filter(({ isNew }) => isNew).length
  track('mail_one_click_tidy_plan_succeeded', {
    scope,
    classified_bucket: bucketCount(classified),
    matched_bucket: bucketCount(groups.flatMap(({ emails }) => emails).length),
    unsure_bucket: bucketCount(unsure.length),
    group_count_bucket: bucketCount(groups.length),
    new_group_count_bucket: bucketCount(newGroupCount),
    has_more: hasMore,
    blocked: plan.blocked ?? 'none',
    duration_ms: msSince(startMs),
  })
  // Worked out from the number of classified messages, rounded up: with a limit of 50, 101
  // messages would make 3 batches. Without destinations there is nothing to ask, hence 0.
  const batchCount = plan.destinationFolders?.length ? Math.ceil(classified / TIDY_MAX_EMAILS_PER_REQUEST) : 0
  const rejectedCount = plan.rejectedFolderNames?.length ?? 0
  log.info('plan ready', {
    planId,
    accountId,
    scope,
    classified,
    batches: batchCount,
    groups: groups.length,
    newGroups: newGroupCount,
    rejectedNames: rejectedCount,
    unsure: unsure.length,
    capped: hasMore,
  })
}

/**
 * The start must also come from `performance.now()`. Unlike `Date.now()`, it does not jump when
 * the system clock is adjusted.
 */
const msSince = (startMs: number): number => Math.round(performance.now() - startMs)
