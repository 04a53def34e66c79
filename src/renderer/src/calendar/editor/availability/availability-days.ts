// Loads free and busy times one day at a time. Answers are kept for some minutes, so that stepping through the days
// requests each of them once.

import { defineStore } from 'pinia'
import { callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import { calendarTelemetry } from '#renderer/core/telemetry/calendar-telemetry.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { AttendeeFreeBusyResult } from '#shared/types/calendar-accounts.ts'
import { AvailabilityThrottleWindows } from './throttle-windows.ts'

const CACHE_TTL_MS = 5 * 60_000

export type DayQuestion = Readonly<{
  platform: string
  attendees: readonly string[]
  timezone: string
  /** Empty to let the server choose the account. */
  accountEmail: string
  date: string
  /** Length of the free slots that the server should suggest. */
  durationMinutes: number
}>

export type CachedDay = Readonly<{
  /** Resolves to null when the request fails. */
  answer: Promise<AttendeeFreeBusyResult | null>
  data: AttendeeFreeBusyResult | null
  /** 0 until the answer has arrived. */
  loadedAt: number
}>

export const requestKeyFor = (question: DayQuestion): string =>
  JSON.stringify([throttleKeyFor(question), question.durationMinutes])

/** The length of the meeting is left out, since people are busy at the same times whatever it is. */
export const throttleKeyFor = ({ platform, accountEmail, timezone, date, attendees }: DayQuestion): string =>
  JSON.stringify([platform, accountEmail, timezone, date, attendees.toSorted()])

/** Removes the suggested slots, which may be for a meeting of another length. */
const degradeThrottledReuse = (answer: AttendeeFreeBusyResult): AttendeeFreeBusyResult => ({
  ...answer,
  suggestions: [],
})

export const useAvailabilityDays = defineStore('availabilityDays', () => {
  const user = useUserScope()
  const days = new Map<string, CachedDay>()
  let throttled = new AvailabilityThrottleWindows()
  user.onSignOut(() => {
    days.clear()
    throttled = new AvailabilityThrottleWindows()
  })

  const launch = (question: DayQuestion): CachedDay => {
    const [key, group, windows] = [requestKeyFor(question), throttleKeyFor(question), throttled]
    const token = windows.begin(group)
    const answer = askServer(question).then(data => {
      const loadedAt = Date.now()
      windows.settle(group, token, data, loadedAt + CACHE_TTL_MS)
      if (days.get(key) === running) days.set(key, { answer, data, loadedAt })
      return data
    })
    const running: CachedDay = { answer, data: null, loadedAt: 0 }
    days.set(key, running)
    return running
  }

  /** Invitations sent since make people busier, and a moved meeting frees its old time. */
  const forgetDays = (): void => days.clear()
  listenToMain(main => main.calendar?.onEventsChanged(forgetDays))

  const forgetOldDays = (now: number): void => {
    for (const [key, { loadedAt }] of days) if (loadedAt && now - loadedAt >= CACHE_TTL_MS) days.delete(key)
  }

  return {
    forgetDays,

    /** Returns a day from the cache if possible. A day that could not be read is requested again. */
    fetchDay(question: DayQuestion): CachedDay {
      const now = Date.now()
      forgetOldDays(now)
      const throttledAnswer = throttled.lookup(throttleKeyFor(question), now)
      const cached = days.get(requestKeyFor(question))
      if (cached && !cached.loadedAt) return cached
      if (cached?.data && (!cached.data.throttled || throttledAnswer)) return cached
      if (!throttledAnswer) return launch(question)
      const data = degradeThrottledReuse(throttledAnswer)
      return { answer: Promise.resolve(data), data, loadedAt: now }
    },
  }
})

const askServer = async ({
  accountEmail,
  ...question
}: DayQuestion): Promise<AttendeeFreeBusyResult | null> => {
  const { platform, attendees } = question
  const subject = { platform, attendeeCount: attendees.length }
  calendarTelemetry.freeBusyQueryStarted(subject)
  const startedAt = performance.now()
  const request = { ...question, ...(accountEmail && { accountEmail }) }
  const delivery = await callMainPlain(main => main.calendar?.attendeeFreeBusy(request))
  const answer = delivery.success && delivery.data.success ? delivery.data.data : null
  if (answer) {
    const { coverage, throttled } = answer
    const durationMs = Math.round(performance.now() - startedAt)
    calendarTelemetry.freeBusyQuerySucceeded({ ...subject, durationMs, coverage, throttled })
  } else {
    const reason = delivery.success ? 'ipc_error' : 'exception'
    calendarTelemetry.freeBusyQueryFailed({ ...subject, reason })
  }
  return answer
}
