// The user's answer to an invitation, with an optional note to the organiser. The calendar shows it once the server
// has accepted it.

import { computed } from 'vue'
import { useI18n } from 'vue-i18n'
import { callMain } from '#renderer/core/bridge.ts'
import { useDateFormat } from '#renderer/core/i18n/date-locale.ts'
import { getDateTimeFormat } from '#renderer/core/i18n/i18n.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { isCalendarWriteSource } from '#shared/calendar/constants.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type {
  AttendeeResponse,
  CalendarEvent,
  InvitationAnswer,
  RsvpExceptionRef,
} from '#shared/types/calendar-event.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import { rsvpSeriesOverlay, selectRsvpToast } from '../answer-feedback.ts'
import { type AnswerNote, useEventMemories } from '../event-memories.ts'
import { useEventNotices } from '../event-notices.ts'
import { resolveEventPermissions } from '../event-permissions.ts'
import { useRunningAnswers } from './running-answers.ts'

type AnswerScope = 'single' | 'all'

const USE = { surface: 'calendar' } as const
/**
 * Stands in whenever nothing is kept for the event, so readers of `note` need no null check. All
 * events share this object, and `changeNote` spreads it into a new one instead of writing to it.
 */
const EMPTY_NOTE: AnswerNote = { text: '', isOpen: false, answer: null }
const OCCURRENCE_DATE = { weekday: 'short', month: 'short', day: 'numeric' } as const

export const useEventAnswer = (event: () => CalendarEvent) => {
  const { t, locale } = useI18n()
  const { dateLocale } = useDateFormat(locale)
  const { track } = useTracking()
  const calendar = useCalendar()
  const { answerNotes } = useEventMemories()
  const notices = useEventNotices()
  const running = useRunningAnswers()

  const key = computed(() => calendarEventKey(event()))
  const pending = computed(() => running.runningAnswer(key.value))
  const canAnswer = computed(
    () => isCalendarWriteSource(event().source) && resolveEventPermissions(event()).canRsvp,
  )
  /** The parts of a series that can be answered. A CalDAV server accepts an answer to the whole series only. */
  const scopes = computed((): readonly AnswerScope[] => {
    // An event that does not recur gets an empty list but can still be answered, because `respond`
    // looks at the scopes of recurring events only.
    const { recurring, source } = event()
    if (!recurring) return []
    return source === 'caldav' ? ['all'] : ['single', 'all']
  })

  const note = computed(() => answerNotes.get(key.value) ?? EMPTY_NOTE)
  const changeNote = (change: Partial<AnswerNote>): void => {
    // An open note is kept even when blank, so that its field stays open. A closed one is kept
    // only for its text: closing "Late" keeps it, closing two spaces deletes the entry.
    const next = { ...note.value, ...change }
    if (next.isOpen || next.text.trim()) answerNotes.set(key.value, next)
    else answerNotes.delete(key.value)
  }

  // An answer that the calendar still holds as pending goes before the one stored on the event.
  const currentAnswer = computed(
    (): AttendeeResponse =>
      calendar.pendingResponseStatus(event()) ?? event().myResponseStatus ?? 'needsAction',
  )
  // While the note is open, the answer picked along with it shows as selected, although nothing
  // has been sent. A closed note, or one without an answer, falls back to the current answer.
  const selectedAnswer = computed(() => (note.value.isOpen && note.value.answer) || currentAnswer.value)

  const formatOccurrence =
    (source: string) =>
    ({ id, start }: RsvpExceptionRef): string => {
      // A loaded row supplies the start if there is one. Otherwise the start in the reference is
      // used, read in the calendar's zone.
      const row = calendar.events.find(loaded => loaded.id === id && loaded.source === source)
      // All-day events have the same date in every zone.
      const [time, timeZone] = row?.allDay
        ? [row.startTime.slice(0, 10), 'UTC']
        : [row?.startTime ?? start, calendar.referenceTz]
      const timeMs = calendarTimeMs(time, timeZone)
      // The formatter must use the zone in which the time was read. Midnight UTC formatted five
      // hours further west would show 19:00 of the day before, and so the wrong weekday.
      const format = getDateTimeFormat(dateLocale.value, { ...OCCURRENCE_DATE, timeZone })
      return timeMs === null ? '' : format.format(timeMs)
    }

  // The default scope does not suit a recurring CalDAV event: its only scope is "all", so a call
  // without a scope returns before anything is sent.
  const respond = async (response: InvitationAnswer, scope: AnswerScope = 'single'): Promise<void> => {
    const answered = event()
    const { id: eventId, source: platform, recurring, accountEmail = null } = answered
    // A running proposal for the same event also counts as pending, so an answer cannot overtake
    // it.
    if (!canAnswer.value || pending.value) return
    if (recurring && !scopes.value.includes(scope)) return
    // Key and comment are read before the first await. Later the view may show another event or
    // the note may have changed, and the steps after the answer must refer to what was sent.
    const eventKey = key.value
    const comment = note.value.text.trim()
    const isSameUser = notices.fence()
    track('calendar_event_rsvp_started', { platform, response, has_note: comment !== '' })
    featureFunnel.start('rsvp', USE)
    const tellFailure = notices.prepareFailure()

    await running.runAnswer(eventKey, response, async () => {
      // The request takes `id` and `etag` from the callback's argument, not from the captured
      // event. Scope is sent for recurring events only, the etag for CalDAV only, and the comment
      // only if it is not blank.
      const { answer } = calendar.changeOwnPart(answered, ({ id, etag }) =>
        callMain(main =>
          main.calendar?.respondEvent({
            eventId: id,
            platform,
            response,
            accountEmail,
            ...(recurring && { scope }),
            ...(platform === 'caldav' && etag && { etag }),
            ...(comment && { comment }),
          }),
        ),
      )
      const result = await answer
      // If the user has changed meanwhile, the result is dropped whole: no toast, no change to the
      // calendar and none to the notes.
      if (!isSameUser()) return
      if (!result.success) {
        featureFunnel.fail('rsvp', { ...USE, reason: 'error' })
        tellFailure('calendar.popover.rsvpFailedToast')
        return
      }
      featureFunnel.ok('rsvp', USE)
      const requestedAll = recurring && scope === 'all'
      const overlay = rsvpSeriesOverlay(answered, requestedAll, result.data)
      const toast = selectRsvpToast({
        requestedAll,
        hasNote: comment !== '',
        result: result.data,
        formatOccurrence: formatOccurrence(platform),
      })
      calendar.patchEventResponseStatus(eventId, response, answered, overlay)
      const hasNoteArrived = comment === '' || result.data.providerUpdated
      // The user may have continued to write.
      const isNoteSame = (answerNotes.get(eventKey)?.text.trim() ?? '') === comment
      // The note goes only when the provider was updated and the text is still the one sent. If
      // "Late" was sent and the field now reads "Late, sorry", it stays.
      if (hasNoteArrived && isNoteSame) answerNotes.delete(eventKey)
      // The last argument selects the plural form. Toasts without a count use 1.
      const text = t(toast.key, { ...toast.params }, toast.params?.count ?? 1)
      notices.showToast({ tone: toast.tone, text, logKey: toast.key })
    })
  }

  return { key, pending, canAnswer, scopes, note, changeNote, currentAnswer, selectedAnswer, respond }
}
