// What the operations on the assistant's memory share. All that belongs to one signed-in user lies in their `BrainUser`:
// work keeps the one for whom it began, and changes nothing any more once that one is `over`.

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
  /** Counts the changes that the user has made. What the server was asked for before the last of them is out of date. */
  corrections: number
  isRefreshing: boolean
  /** The refresh that runs may miss a change, so another one follows it. */
  needsRefresh: boolean
  rebuild: BrainRebuildState | null
  readonly toasts: RateLimiter2
  /** Null until the server or the user has said it since the sign-in. */
  areToastsSilenced: boolean | null
}

export type BrainEvents = {
  updated: []
  /** The server can be reached. */
  refreshed: [BrainUser]
  refreshState: [BrainRefreshState]
  rebuildState: [BrainRebuildState]
  learningToast: [LearningToastEvent]
}

export type BrainTiming = Readonly<{
  refreshIntervalMs: number
  rebuildPollMs: number
  toastWindowMs: number
  /** Before each attempt to note what has become of an upload. */
  noteWaitsMs: readonly number[]
}>

/** Answers what is to be stored, if anything. */
export type PersonaChange = (
  cached: EmailBrainCacheSnapshot,
) => Readonly<{ persona: PersonaEnvelope; fetchedAt: number }> | undefined

export type BrainContext = Readonly<{
  /** Whoever is signed in. */
  user: () => BrainUser | undefined
  /** Throws when nobody is signed in. */
  requireUser: () => BrainUser
  events: EventEmitter<BrainEvents>
  timing: BrainTiming
  cache: EmailBrainCache
  draftEdits: AiDraftEditLog
  /**
   * The only way to write the persona. One change is read, made and written at a time, and none for a user who has signed
   * out. Answers whether something was written.
   */
  changePersona: (user: BrainUser, change: PersonaChange) => Promise<boolean>
  refresh: (source: BrainRefreshState['source']) => Promise<void>
  /** For changes that the refresh under way may have missed: another one follows it then. */
  refreshAnew: (user: BrainUser) => Promise<void>
}>
