// Manages what the assistant has learned about the user: stored on the device, refreshed from the server, corrected by
// the user, and improved by what they change in its drafts.

import { EventEmitter } from 'node:events'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { joinOperations } from '#shared/join-operations.ts'
import { ruleOperations } from '../../agent/rules/rule-operations.ts'
import { createEmailBrainApi } from './api.ts'
import { categoryOperations } from './categories.ts'
import type { BrainContext, BrainEvents, BrainTiming, BrainUser, PersonaChange } from './context.ts'
import { correctionOperations } from './corrections.ts'
import { AiDraftEditLog } from './draft-edit-log.ts'
import { draftLearningOperations } from './draft-learning.ts'
import { learningToastOperations, loadToastPreference } from './learning-toast.ts'
import { EmailBrainCache } from './persona-cache.ts'
import { RateLimiter2 } from './rate-limiter.ts'
import { rebuildOperations } from './rebuild.ts'
import { refreshOperations } from './refresh.ts'
import { skillOperations } from './skills/email-skills.ts'
import { writingRuleOperations } from './writing-rules.ts'

type Options = BackendAccess & Readonly<{ userDataPath: string; timing?: Partial<BrainTiming> }>

export type EmailBrainService = ReturnType<typeof createEmailBrainService>

/**
 * Defaults in milliseconds, which `timing` can replace one by one: a refresh every hour, a poll
 * every 5 seconds, and at most one learning message a minute.
 */
const TIMING: BrainTiming = {
  refreshIntervalMs: 3_600_000,
  rebuildPollMs: 5000,
  toastWindowMs: 60_000,
  noteWaitsMs: [0, 100, 400],
}

const log = taggedLog('[EmailBrain]')

const createOperations = joinOperations({
  refreshOperations,
  rebuildOperations,
  correctionOperations,
  writingRuleOperations,
  draftLearningOperations,
  learningToastOperations,
  ruleOperations,
  categoryOperations,
  skillOperations,
})

/** Creates the only instance of the process. It serves the signed-in user. */
export const createEmailBrainService = ({ auth, environment, userDataPath, timing: given }: Options) => {
  const timing = { ...TIMING, ...given }
  const events = new EventEmitter<BrainEvents>()
  const cache = new EmailBrainCache(userDataPath)
  const draftEdits = new AiDraftEditLog(userDataPath)
  // Holds the signed-in user together with the function that ends their session, so the two are
  // always replaced together.
  let current: Readonly<{ user: BrainUser; end: () => void }> | undefined
  const takeTurn = oneAtATime()

  // Reads, changes and writes the stored persona in a single turn. Otherwise two changes could
  // start from the same persona, and the later write would undo the earlier one. The result tells
  // whether something was written; a change that returns undefined leaves the file alone.
  const changePersona = (user: BrainUser, change: PersonaChange): Promise<boolean> =>
    takeTurn(async () => {
      const cached = await cache.read()
      // The cache may already belong to the next user here. Without this check the old user's
      // persona would be written to the next user's file.
      const next = user.over.aborted ? undefined : change(cached)
      if (!next) return false
      await cache.write(next.persona, next.fetchedAt)
      // If the user signed out during the write, the persona is stored but no window is told, as
      // they now show another user.
      if (!user.over.aborted) events.emit('updated')
      return true
    })

  // For operations that make no sense without a user. Those that may run at any time, such as
  // `refresh`, use `user` instead and do nothing if there is none.
  const requireUser = (): BrainUser => {
    if (!current) throw new Error('not_authenticated')
    return current.user
  }

  const context: BrainContext = {
    user: () => current?.user,
    requireUser,
    events,
    timing,
    cache,
    draftEdits,
    changePersona,
    // `operations` is created from this very context further down, so it may be read only when the
    // function is called, not while the context is built.
    refresh: source => operations.refresh(source),
    refreshAnew(user) {
      // A running refresh may have asked the server before the change that calls for this one. The
      // call below then returns at once, and the running refresh starts another when it ends.
      if (user.isRefreshing) user.needsRefresh = true
      return operations.refresh('open')
    },
  }
  const operations = createOperations(context)

  const stop = (): void => {
    // The session ends before the files are closed, so work that is still running sees the abort.
    // Without a user, a stop does no harm.
    current?.end()
    current = undefined
    cache.close()
    draftEdits.close()
  }

  const startForUser = (userId: string): void => {
    // Ends the previous session first, so a change of user needs no separate `stop`.
    stop()
    const ending = new AbortController()
    const over = ending.signal
    const getSessionId = () => {
      // `auth` serves whoever is signed in now. Without this check a late request of the old user
      // would go out with the next user's session.
      if (over.aborted) throw new Error('session_ended')
      return auth.getSessionId()
    }
    cache.openForUser(userId)
    draftEdits.openForUser(userId)
    const user: BrainUser = {
      over,
      api: createEmailBrainApi({ auth: { getSessionId }, environment }),
      corrections: 0,
      isRefreshing: false,
      needsRefresh: false,
      rebuild: null,
      toasts: new RateLimiter2(timing.toastWindowMs),
      areToastsSilenced: null,
    }
    // The first refresh comes only after a full interval, as the start itself makes none. `unref`
    // keeps the timer from holding the process open.
    const timer = setInterval(() => void operations.refresh('timer'), timing.refreshIntervalMs).unref()
    over.addEventListener('abort', () => clearInterval(timer))
    current = { user, end: () => ending.abort() }
    // Not awaited, so the start does not depend on the network. If the answer does not come, the
    // preference stays null and `showLearningToast` asks again.
    void loadToastPreference(user)
    log.info('started', { intervalMs: timing.refreshIntervalMs })
  }

  return { ...operations, events, startForUser, stop }
}
