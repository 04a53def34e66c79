// Files the loose mail of a folder into the user's own folders. A plan is made first, and nothing moves until the user
// has it applied.

import { randomUUID } from 'node:crypto'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { LocalWindow, LocalWindowRequest } from '#main/mail/mailbox/lists/local-window.ts'
import { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import type {
  TidyApplyRequest,
  TidyApplyResult,
  TidyCounts,
  TidyPlan,
  TidyPlanRequest,
  TidyProgressEvent,
  TidyUndoResult,
} from '#shared/mail/tidy.ts'
import { messageOf } from '#shared/outside-values.ts'
import { bucketCount } from '#shared/telemetry/values.ts'
import type { Account } from '#shared/types/account.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import { applyTidyPlan } from './apply.ts'
import { classifyEmails, groupVerdicts } from './classify.ts'
import {
  allTidyDestinations,
  normalizeFolderNames,
  type PlannedDestinations,
  planDestinations,
} from './destinations.ts'
import { countByScope, TIDY_WINDOW_MAX, tidyWindowStart } from './scope-window.ts'
import type { StoredTidyPlan, TidyMoving } from './stored-plan.ts'
import { isOneClickTidyEnabled } from './tidy-gate.ts'
import { undoTidyPlan } from './undo.ts'

type OneClickTidyOptions = BackendAccess &
  Pick<TidyMoving, 'getAccount' | 'canCreateFolder' | 'createFolder' | 'moveBatch'> &
  Readonly<{
    listLocal: (request: LocalWindowRequest) => Promise<LocalWindow>
    onProgress: (event: TidyProgressEvent) => void
    isEnabled?: () => Promise<boolean>
    track?: TidyMoving['track']
    now?: () => number
  }>

type PlanJob = TidyPlanRequest &
  PlannedDestinations &
  Readonly<{
    planId: string
    account: Account
    filedFolderIds: readonly string[]
    isCancelled: () => boolean
  }>

/** A plan, with the end of the last change that was asked of it. */
type KeptPlan = { readonly stored: StoredTidyPlan; lastChange: Promise<unknown> }

const CANCELLED = 'cancelled'

const log = taggedLog('[OneClickTidy]')

class TidyGateError extends Error {
  constructor() {
    super('tidy_not_enabled')
    this.name = 'TidyGateError'
  }
}

/** For a window, a plan that was given up is no failure. */
export const isTidyCancellation = (error: unknown): boolean =>
  error instanceof Error && error.message === CANCELLED

export class OneClickTidyService {
  readonly #options: OneClickTidyOptions
  readonly #isEnabled: () => Promise<boolean>
  readonly #track: TidyMoving['track']
  readonly #now: () => number
  readonly #moving: TidyMoving
  readonly #plans = new Map<string, KeptPlan>()
  readonly #cancelledRequests = new Set<string>()
  /** Raised when the user's plans are forgotten, which ends those that are being made. */
  #generation = 0

  constructor(options: OneClickTidyOptions) {
    const { isEnabled = isOneClickTidyEnabled, track = MailTelemetry.oneClickTidy, now = Date.now } = options
    this.#options = options
    this.#isEnabled = isEnabled
    this.#track = track
    this.#now = now
    this.#moving = {
      ...options,
      track,
      now,
      log,
      assertKept: ({ plan }) => void this.#requirePlan(plan.planId),
      pushProgress: event => this.#pushProgress(event),
    }
  }

  /** From the cache. */
  async counts({ accountId, folderId }: AccountFolder): Promise<TidyCounts> {
    await this.#requireGate()
    const candidates = allTidyDestinations(this.#requireAccount(accountId).folders, folderId)
    const now = this.#now()
    const { emails, capped } = await this.#options.listLocal({
      accountId,
      folderId,
      sinceTs: tidyWindowStart('year', now),
      limit: TIDY_WINDOW_MAX,
      excludeFolderIds: candidates.map(({ id }) => id),
    })
    const counts = countByScope(emails, capped, now)
    const words = counts.map(({ scope, count }) => `${scope}:${count}`).join(' ')
    log.info(`counts account_id:${accountId} ${words} capped:${capped} folders:${candidates.length}`)
    return { counts, candidateFolderCount: candidates.length }
  }

  /** Moves nothing. Fails with "cancelled" after `cancel` and `reset`. */
  async plan(request: TidyPlanRequest): Promise<TidyPlan> {
    const { accountId, folderId, scope, requestId } = request
    const generation = this.#generation
    const isCancelled = () => generation !== this.#generation || this.#cancelledRequests.has(requestId)
    try {
      await this.#requireGate()
      const account = this.#requireAccount(accountId)
      const candidates = allTidyDestinations(account.folders, folderId)
      const names = normalizeFolderNames(request.newFolderNames)
      const canCreate = this.#options.canCreateFolder(account)
      const planned = planDestinations(account, candidates, canCreate ? names : [])
      const job = {
        ...request,
        planId: randomUUID(),
        account,
        destinations: planned.destinations,
        rejectedNames: canCreate ? planned.rejectedNames : names,
        filedFolderIds: candidates.map(({ id }) => id),
        isCancelled,
      }
      this.#track('mail_one_click_tidy_plan_started', {
        scope,
        folder_count_bucket: bucketCount(job.destinations.length),
        new_folder_count_bucket: bucketCount(names.length - job.rejectedNames.length),
      })
      return await this.#reportPlan(job)
    } finally {
      this.#cancelledRequests.delete(requestId)
    }
  }

  /** Safe with any id. What the backend is working on is not called back, but its answer is dropped. */
  cancel(requestId: string): void {
    this.#cancelledRequests.add(requestId)
  }

  apply({ planId, ...request }: TidyApplyRequest): Promise<TidyApplyResult> {
    return this.#change(planId, stored => applyTidyPlan(this.#moving, stored, request))
  }

  undo(planId: string): Promise<TidyUndoResult> {
    return this.#change(planId, stored => undoTidyPlan(this.#moving, stored))
  }

  /** At every sign-out: plans name the user's mail. */
  reset(): void {
    this.#generation += 1
    this.#plans.clear()
    this.#cancelledRequests.clear()
  }

  async #reportPlan(job: PlanJob): Promise<TidyPlan> {
    const { scope } = job
    const startedAt = this.#now()
    try {
      const plan = await this.#buildPlan(job)
      const { groups } = plan
      this.#track('mail_one_click_tidy_plan_succeeded', {
        scope,
        classified_bucket: bucketCount(plan.classified),
        matched_bucket: bucketCount(groups.flatMap(group => group.emails).length),
        unsure_bucket: bucketCount(plan.unsure.length),
        group_count_bucket: bucketCount(groups.length),
        new_group_count_bucket: bucketCount(groups.filter(group => group.isNew).length),
        has_more: plan.hasMore,
        blocked: plan.blocked ?? 'none',
        duration_ms: this.#now() - startedAt,
      })
      return plan
    } catch (error) {
      const reason = isTidyCancellation(error) ? CANCELLED : 'error'
      const duration_ms = this.#now() - startedAt
      this.#track('mail_one_click_tidy_plan_failed', { scope, reason, duration_ms })
      throw error
    }
  }

  async #buildPlan(job: PlanJob): Promise<TidyPlan> {
    const { planId, accountId, folderId, scope, requestId, account, destinations, isCancelled } = job
    const { rejectedNames } = job
    const stopIfCancelled = () => {
      if (isCancelled()) throw new Error(CANCELLED)
    }
    const empty: TidyPlan = {
      planId,
      accountId,
      sourceFolderId: folderId,
      scope,
      groups: [],
      unsure: [],
      classified: 0,
      hasMore: false,
      ...(rejectedNames.length > 0 && { rejectedFolderNames: rejectedNames }),
    }

    stopIfCancelled()
    const { emails, capped } = await this.#options.listLocal({
      accountId,
      folderId,
      sinceTs: tidyWindowStart(scope, this.#now()),
      limit: TIDY_WINDOW_MAX,
      excludeFolderIds: job.filedFolderIds,
    })
    stopIfCancelled()
    const total = emails.length
    if (total === 0) return empty

    const pushDone = (done: number) => this.#pushProgress({ requestId, phase: 'classifying', done, total })
    pushDone(0)
    const answer = await classifyEmails({
      account,
      emails,
      destinations,
      backend: this.#options,
      log,
      isCancelled,
      onProgress: pushDone,
    })
    stopIfCancelled()
    if ('blocked' in answer) {
      log.warn(`plan blocked account_id:${accountId} reason:${answer.blocked}`)
      return { ...empty, blocked: answer.blocked }
    }
    pushDone(total)

    const sorted = groupVerdicts(emails, destinations, answer.verdicts)
    const plan = { ...empty, ...sorted, classified: total, hasMore: capped, destinationFolders: destinations }
    const stored = { plan, accountEmail: account.email, applied: new Map(), created: new Map() }
    this.#plans.set(planId, { stored, lastChange: Promise.resolve() })
    const newGroupCount = plan.groups.filter(group => group.isNew).length
    log.info(
      `plan ready plan_id:${planId} account_id:${accountId} scope:${scope} classified:${total} groups:${plan.groups.length} new_groups:${newGroupCount} rejected_names:${rejectedNames.length} unsure:${plan.unsure.length} capped:${capped}`,
    )
    return plan
  }

  /** One after the other: an undo that is asked for twice would otherwise move everything twice. */
  async #change<Result>(planId: string, work: (stored: StoredTidyPlan) => Promise<Result>): Promise<Result> {
    await this.#requireGate()
    const kept = this.#requirePlan(planId)
    const change = kept.lastChange.then(() => work(this.#requirePlan(planId).stored))
    kept.lastChange = change.catch(() => undefined)
    return change
  }

  #requirePlan(planId: string): KeptPlan {
    const kept = this.#plans.get(planId)
    if (!kept) throw new Error('Unknown or expired tidy plan')
    return kept
  }

  async #requireGate(): Promise<void> {
    if (await this.#isEnabled()) return
    log.warn('refused reason:gate_off')
    throw new TidyGateError()
  }

  #requireAccount(accountId: string): Account {
    const account = this.#options.getAccount(accountId)
    if (!account) throw new Error(`Unknown account ${accountId}`)
    return account
  }

  #pushProgress(event: TidyProgressEvent): void {
    try {
      this.#options.onProgress(event)
    } catch (error) {
      log.warn(`onProgress threw msg:${messageOf(error)}`)
    }
  }
}
