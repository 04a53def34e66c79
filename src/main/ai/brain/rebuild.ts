// Makes the server learn the persona again from the user's mail, and reports the progress.

import { setTimeout as pause } from 'node:timers/promises'
import { isTransientError } from '#main/foundation/http/errors.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { messageOf, recordOf } from '#shared/outside-values.ts'
import { type WireRecord, wireList, wordOf } from '#shared/read-fields.ts'
import type { BrainRebuildPhase, BrainRebuildState } from '#shared/types/email-brain.ts'
import type { BrainContext, BrainUser } from './context.ts'

type Ending = Readonly<{ phase: BrainRebuildPhase; error: string | null }>

const ENDINGS = ['ready', 'failed', 'insufficient_mail', 'no_bound_mailbox'] as const
/**
 * With the default pause of 5000 ms this makes 120 × 5 s, so about ten minutes plus the time of
 * the requests. Polls that fail count too.
 */
const MAX_POLLS = 120

const log = taggedLog('[EmailBrain]')

export const rebuildOperations = ({ user: signedInUser, events, timing, refreshAnew }: BrainContext) => {
  const show = (user: BrainUser, state: BrainRebuildState): void => {
    user.rebuild = state
    events.emit('rebuildState', state)
  }

  /** Returns the phase after the last poll, whatever that is. */
  const waitForPersona = async (user: BrainUser): Promise<BrainRebuildPhase> => {
    const { api, over } = user
    let answer = await api.rebuildPersona()
    for (let poll = 0; poll < MAX_POLLS && phaseOf(answer) === 'rebuilding'; poll += 1) {
      // A sign-out during a request is noticed here, before the old user's progress is shown to
      // the next one.
      over.throwIfAborted()
      show(user, { rebuilding: true, phase: 'rebuilding', percent: percentOf(answer), error: null })
      // The signal makes the pause reject at a sign-out instead of running to its end. With `ref:
      // false` a waiting rebuild does not keep the process alive.
      await pause(timing.rebuildPollMs, undefined, { signal: over, ref: false })
      answer = await api.postColdStart().catch(error => {
        // The server goes on learning while it cannot be reached.
        if (!isTransientError(error)) throw error
        // The previous answer still says 'rebuilding', so the loop goes on and shows the same
        // percentage again.
        return answer
      })
    }
    return phaseOf(answer)
  }

  // Turns every failure into an ending, so `rebuild` needs no error handling of its own. After a
  // sign-out nothing is logged or tracked, and the caller ignores the ending.
  const runRebuild = async (user: BrainUser): Promise<Ending> => {
    const startMs = performance.now()
    const durationMs = () => Math.round(performance.now() - startMs)
    trackEvent('emailbrain_rebuild_started')
    try {
      const ending = endingOf(await waitForPersona(user))
      // The new persona is shown before the progress disappears.
      if (!user.over.aborted) await refreshAnew(user)
      // The user may have signed out during the refresh. Throwing leads to the `catch`, which then
      // stays silent, so the rebuild is not tracked as finished.
      user.over.throwIfAborted()
      trackEvent('emailbrain_rebuild_finished', { phase: ending.phase, duration_ms: durationMs() })
      return ending
    } catch (error) {
      if (!user.over.aborted) {
        log.warn('rebuild failed', { err: error })
        trackEvent('emailbrain_rebuild_failed', { duration_ms: durationMs() })
      }
      return { phase: 'failed', error: messageOf(error) }
    }
  }

  return {
    /** Makes the server learn everything again from the user's mail, which takes minutes. Never fails. */
    async rebuild(): Promise<void> {
      const user = signedInUser()
      // Nothing is awaited between this check and the `show` below, which sets `rebuilding`. So
      // two calls in quick succession cannot both start a rebuild.
      if (!user || user.rebuild?.rebuilding) return
      show(user, { rebuilding: true, phase: 'rebuilding', percent: null, error: null })
      const ending = await runRebuild(user)
      if (user.over.aborted) return
      // `ending` supplies the phase and the error. Only 'ready' has a percentage, since the last
      // one known says nothing about a rebuild that ended otherwise.
      show(user, { rebuilding: false, percent: ending.phase === 'ready' ? 100 : null, ...ending })
    },
  }
}

/**
 * A phase that is still 'rebuilding' here means that the polls are used up. Too little mail or no
 * mailbox is a result of its own, not an error, so `error` stays null.
 */
const endingOf = (phase: BrainRebuildPhase): Ending => {
  if (phase === 'rebuilding') return { phase: 'failed', error: 'rebuild timed out' }
  return { phase, error: phase === 'failed' ? 'rebuild failed' : null }
}

/**
 * Any state outside `ENDINGS`, also a missing one, counts as 'rebuilding'. An ending that is not
 * listed there would therefore be polled until the time limit.
 */
const phaseOf = (answer: WireRecord): BrainRebuildPhase =>
  wordOf(ENDINGS, recordOf(answer.persona).state) ?? 'rebuilding'

/** Returns the average progress of the accounts that have one. */
const percentOf = (answer: WireRecord): number | null => {
  const percents = wireList(recordOf(answer.backfill).per_account)
    .map(account => recordOf(recordOf(account).progress).percent)
    .filter(percent => typeof percent === 'number')
  if (percents.length === 0) return null
  // Accounts without a number do not lower the average: 40, 61 and 'x' give 101 / 2 = 50.5, so 51.
  // The empty list has returned above, as it would divide by zero.
  return Math.round(percents.reduce((sum, percent) => sum + percent, 0) / percents.length)
}
