// What the operations on the assistant's memory share. Everything of one signed-in user is in their `BrainUser`. Work
// keeps the user for whom it began, and changes nothing once that user's `over` is aborted.

import type { EventEmitter } from 'node:events'
import type {
  BrainRebuildState,
  BrainRefreshState,
  LearningToastEvent,
  PersonaEnvelope,
} from '#shared/types/email-brain.ts'
import type { EmailBrainApi } from './api.ts'
import type { AiDraftEditLog } from './draft-edit-log.ts'
import type { EmailBrainCache, EmailBrainCacheSnapshot } from './persona-cache.ts'
import type { RateLimiter2 } from './rate-limiter.ts'

export type BrainUser = {
  /** Aborted at sign-out. */
  readonly over: AbortSignal
  /** Sends nothing once the user has signed out, so never in the name of the next one. */
  readonly api: EmailBrainApi
  /** The number of changes that the user has made. Answers to earlier requests are out of date. */
  corrections: number
  isRefreshing: boolean
  /** True when the running refresh may miss a change, so that another one follows. */
  needsRefresh: boolean
  rebuild: BrainRebuildState | null
  readonly toasts: RateLimiter2
  /** Null until the server or the user has set it since the sign-in. */
  areToastsSilenced: boolean | null
}

export type BrainEvents = {
  updated: []
  /** Emitted when a refresh has reached the server. */
  refreshed: [BrainUser]
  refreshState: [BrainRefreshState]
  rebuildState: [BrainRebuildState]
  learningToast: [LearningToastEvent]
}

export type BrainTiming = Readonly<{
  refreshIntervalMs: number
  rebuildPollMs: number
  toastWindowMs: number
  /** The waits before each attempt to store the result of an upload. */
  noteWaitsMs: readonly number[]
}>

/** Returns what to store, if anything. */
export type PersonaChange = (
  cached: EmailBrainCacheSnapshot,
) => Readonly<{ persona: PersonaEnvelope; fetchedAt: number }> | undefined

export type BrainContext = Readonly<{
  /** The signed-in user. */
  user: () => BrainUser | undefined
  /** Throws when nobody is signed in. */
  requireUser: () => BrainUser
  events: EventEmitter<BrainEvents>
  timing: BrainTiming
  cache: EmailBrainCache
  draftEdits: AiDraftEditLog
  /**
   * The only way to write the persona. Only one change at a time is read, made and written, and none for a user who has
   * signed out. Returns whether something was written.
   */
  changePersona: (user: BrainUser, change: PersonaChange) => Promise<boolean>
  refresh: (source: BrainRefreshState['source']) => Promise<void>
  /** Refreshes after a change that the running refresh may have missed: another one follows it then. */
  refreshAnew: (user: BrainUser) => Promise<void>
}>
