// Loads the formatted description of an event. Lists of events do not contain it; only a request for the single event
// does.

import { defineStore } from 'pinia'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { calendarEventKey, sameCalendarEvent } from '#shared/calendar/event-identity.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { useEventMemories } from '../event-memories.ts'

/**
 * Whether the loaded event is the expected one. An event from another screen can lack its calendar and name only its
 * mailbox.
 */
export const descriptionDetailMatchesEvent = (
  candidate: CalendarEvent,
  expected: CalendarEvent,
  primaryCalendarId: string | undefined,
): boolean => {
  const { accountId, calendarId, accountEmail } = expected
  if (accountId || calendarId || !accountEmail)
    return sameCalendarEvent(candidate, expected, primaryCalendarId)
  return (
    candidate.id === expected.id &&
    candidate.source === expected.source &&
    Boolean(candidate.accountId?.trim() && candidate.calendarId?.trim()) &&
    sameEmail(candidate.accountEmail, accountEmail)
  )
}

export const useDescriptionDetails = defineStore('descriptionDetails', () => {
  const user = useUserScope()
  const memories = useEventMemories()
  const reads = new Set<string>()
  user.onSignOut(() => reads.clear())

  const read = async (event: CalendarEvent, primaryCalendarId: string | undefined): Promise<void> => {
    const key = calendarEventKey(event)
    const isLatest = user.fenceLatest(key)
    const { id: eventId, source: platform, calendarId, accountEmail, description: plainText } = event
    const answer = await callMain(main =>
      main.calendar?.getEvent({ eventId, platform, calendarId, accountEmail }),
    )
    if (!isLatest() || !answer.success || !answer.data) return
    if (!descriptionDetailMatchesEvent(answer.data, event, primaryCalendarId)) return
    const { descriptionHtml: html, descriptionContentType: contentType } = answer.data
    if (html) memories.descriptions.set(key, { html, contentType, plainText })
    else memories.descriptions.delete(key)
  }

  return {
    /** Loads a description into `useEventMemories`. Only one request runs for each version of an event. */
    async fetchDescription(event: CalendarEvent, primaryCalendarId: string | undefined): Promise<void> {
      const version = JSON.stringify([calendarEventKey(event), event.etag])
      if (reads.has(version)) return
      reads.add(version)
      const isSameUser = user.fence()
      await read(event, primaryCalendarId)
      if (isSameUser()) reads.delete(version)
    },
  }
})
