// Keeps the persona on this device up to date with the server: every hour, and when a window asks for it.

import { VURaziError } from '#main/foundation/http/errors.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { BrainRefreshState, CachedPersona, PersonaEnvelope } from '#shared/types/email-brain.ts'
import { requireContent } from './api-errors.ts'
import type { BrainContext, BrainUser } from './context.ts'
import { failedPersona, readPersona } from './persona-answer.ts'

type Source = BrainRefreshState['source']

const TELEMETRY_ERROR_MAX_CHARS = 200

const log = taggedLog('[EmailBrain]')

export const refreshOperations = (context: BrainContext) => {
  const { events, cache, changePersona } = context

  /** Never fails. Does nothing while another refresh runs. */
  const refresh = async (source: Source): Promise<void> => {
    const user = context.user()
    // The flag is set before anything is awaited, so the timer and a window cannot both get past
    // this check.
    if (!user || user.isRefreshing) return
    user.isRefreshing = true
    trackEvent('emailbrain_refresh_started', { source })
    events.emit('refreshState', { refreshing: true, source, error: null })
    const error = await fetchPersona(user, source)
    // The next user has a `BrainUser` of their own, so the flags of this one no longer matter, and
    // no event may reach the next user's windows.
    if (user.over.aborted) return
    user.isRefreshing = false
    events.emit('refreshState', { refreshing: false, source, error })
    if (!user.needsRefresh) return
    // Cleared before the next run, which can set it again if yet another correction comes in
    // between. That run is not awaited, so the caller gets control back before it ends.
    user.needsRefresh = false
    void refresh('open')
  }

  /** Returns why the persona could not be refreshed, or null. */
  const fetchPersona = async (user: BrainUser, source: Source): Promise<string | null> => {
    const startMs = performance.now()
    // Remembers the count from before the request. If it is 0 here and 1 when the answer is to be
    // stored, the answer may lack that correction.
    const { corrections } = user
    let persona: PersonaEnvelope
    try {
      const answer = await user.api.getPersona()
      persona = readPersona(requireContent(answer, 'persona GET answered no persona'))
    } catch (error) {
      return user.over.aborted ? null : keepCached(user, source, error, startMs)
    }
    // The counts are compared inside the change, right before the write, so a correction made
    // while this change waited for its turn is noticed too.
    const isStored = await changePersona(user, () =>
      user.corrections === corrections ? { persona, fetchedAt: Date.now() } : undefined,
    )
    if (user.over.aborted) return null
    if (!isStored) {
      // The answer is older than the user's latest correction, so everything is read again.
      user.needsRefresh = true
      return null
    }
    trackEvent('emailbrain_refresh_succeeded', {
      source,
      duration_ms: elapsedSince(startMs),
      status: persona.status,
    })
    events.emit('refreshed', user)
    return null
  }

  /** If nothing is stored, a persona with the error is stored and shown. */
  const keepCached = async (
    user: BrainUser,
    source: Source,
    failure: unknown,
    startMs: number,
  ): Promise<string | null> => {
    const persona = failedPersona(failure)
    // A persona from an earlier failure also counts as stored. So `hasNone` is true only when this
    // failure was itself written to the cache.
    const hasNone = await changePersona(user, cached =>
      cached.persona ? undefined : { persona, fetchedAt: Date.now() },
    )
    // After a sign-out the change was not made, so `hasNone` would say nothing about the cache.
    if (user.over.aborted) return null
    const httpStatus = failure instanceof VURaziError ? failure.status : undefined
    if (!hasNone) log.warn('refresh failed', { source, status: httpStatus ?? 'none', keepingCache: true })
    trackEvent('emailbrain_refresh_failed', {
      source,
      duration_ms: elapsedSince(startMs),
      status: persona.status,
      http_status: httpStatus ?? null,
      error: persona.error?.slice(0, TELEMETRY_ERROR_MAX_CHARS) ?? null,
    })
    // A failure that was just stored is visible in the persona, so it is not reported twice.
    // Otherwise the message goes to 'refreshState', with a fixed text for 401 and 403, which have
    // none.
    return hasNone ? null : (persona.error ?? 'refresh failed')
  }

  return {
    refresh,
    async getCached(): Promise<CachedPersona> {
      // The state of a rebuild lives in memory with the user, not in the file, so it is null after
      // a restart or a sign-out.
      return { ...(await cache.read()), rebuild: context.user()?.rebuild ?? null }
    },
  }
}

const elapsedSince = (startMs: number): number => Math.round(performance.now() - startMs)
