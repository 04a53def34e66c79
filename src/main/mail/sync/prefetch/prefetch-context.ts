// The settings and the memory of one prefetch worker. Nothing of it is stored: the next opening of the mailbox tries
// again what this one has given up.

import { type Clock, systemClock } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { Tracker } from '#main/foundation/tracking/facade.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import type { Log, LogFacts } from '#shared/types/log.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import { RateLimitGate } from '../rate-limit-gate.ts'
import { AccountBudget } from './account-budget.ts'
import { Routes } from './routes.ts'
import { MessageStrikes } from './strikes.ts'

const DEFAULT_THROTTLE_MS = 500
const DEFAULT_WAKE_DEBOUNCE_MS = 2000
const DEFAULT_ACCOUNT_BUDGET_PER_WINDOW = 30
const DEFAULT_ACCOUNT_BUDGET_WINDOW_MS = 60_000

export type PrefetchPace = Readonly<{
  /** The pause after each conversation; 0 for none. */
  throttleMs?: number
  wakeDebounceMs?: number
  accountBudgetPerWindow?: number
  accountBudgetWindowMs?: number
  clock?: Clock
}>

export type BodyPrefetchOptions = PrefetchPace &
  Readonly<{
    storage: Pick<
      SqliteStorageProxy,
      'pickNextPrefetchCandidate' | 'listThreadMemberIds' | 'upsertBodyForPrefetch'
    >
    emailApi: Pick<EmailApiService, 'getThreadMessages'>
    track?: Tracker['track']
    logger?: Log
    /** Returns how many calls the database has not answered yet. */
    getDbQueueDepth?: () => number
    rateLimitGate?: RateLimitGate
    onCalendarInviteDetected?: (accountId: string) => void
    /**
     * Tells that an IMAP account has new previews, because its lists come without them. Called once after each drain,
     * since the windows then read their lists.
     */
    onPreviewsAdded?: (accountId: string) => void
  }>

export type PrefetchCandidate = NonNullable<
  Awaited<ReturnType<SqliteStorageProxy['pickNextPrefetchCandidate']>>
>

export type PrefetchOutcome =
  /** The server has answered, with or without the message. */
  | 'ok'
  /** A failure that counts against the message. */
  | 'reject'
  | 'auth-blocked'
  | 'session-unauthorized'
  /** The account or its provider is rate limited. */
  | 'network-error'
  /** A failure that counts against the conversation. */
  | 'network-failed'
  | 'network-offline'
  /** The database takes nothing, whatever the message. */
  | 'unwritable-database'
  | 'stopped'

export type PrefetchContext = Readonly<ReturnType<typeof createPrefetchContext>>

export const createPrefetchContext = ({
  throttleMs = DEFAULT_THROTTLE_MS,
  wakeDebounceMs = DEFAULT_WAKE_DEBOUNCE_MS,
  accountBudgetPerWindow = DEFAULT_ACCOUNT_BUDGET_PER_WINDOW,
  accountBudgetWindowMs = DEFAULT_ACCOUNT_BUDGET_WINDOW_MS,
  clock = systemClock,
  track = () => undefined,
  logger = getLogger('main'),
  getDbQueueDepth = () => 0,
  rateLimitGate = new RateLimitGate(clock),
  ...collaborators
}: BodyPrefetchOptions) => ({
  ...collaborators,
  throttleMs,
  wakeDebounceMs,
  clock,
  track,
  getDbQueueDepth,
  rateLimitGate,
  log(level: keyof Log, event: string, facts: LogFacts = {}): void {
    logger[level](`[BodyPrefetch] ${event}`, facts)
  },
  stopping: new AbortController(),
  budget: new AccountBudget(accountBudgetPerWindow, accountBudgetWindowMs),
  messageStrikes: new MessageStrikes(),
  routes: new Routes(),
  /** IMAP accounts whose previews this drain has brought. */
  previewedAccounts: new Set<string>(),
  /** Maps the accounts that the server has refused to the time at which each is asked again. */
  authParkedUntil: new Map<string, number>(),
})
