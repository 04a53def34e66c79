// The form in which a guest proposes another time. Its times are in the calendar's zone, which can differ from the
// computer's.

import { computed, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { callMain } from '#renderer/core/bridge.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { zonedWallClockISO } from '#shared/calendar/zoned-time.ts'
import type { CalendarEvent, CalendarProposal } from '#shared/types/calendar-event.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import { type ProposeForm, useEventMemories } from '../event-memories.ts'
import { useEventNotices } from '../event-notices.ts'
import { useRunningAnswers } from './running-answers.ts'

/**
 * Checks the shape only: 25:00 would pass. Text with seconds or a zone offset does not match.
 */
const WALL_CLOCK = /^\d{4}-\d\d-\d\dT\d\d:\d\d$/
/**
 * Ten characters of date, the "T" and five of time. Cutting here drops the seconds and whatever
 * follows them.
 */
const WALL_CLOCK_LENGTH = 16

export const useProposeForm = (event: () => CalendarEvent, onSent: (proposal: CalendarProposal) => void) => {
  const { t } = useI18n()
  const { track } = useTracking()
  const calendar = useCalendar()
  const notices = useEventNotices()
  const running = useRunningAnswers()
  const { proposeForms } = useEventMemories()

  const eventKey = computed(() => calendarEventKey(event()))
  // Holds a form that was opened but not yet edited. The first change copies it to `proposeForms`,
  // which outlives this composable's own state. The key keeps a form opened for one event from
  // showing on another.
  const opened = shallowRef<Readonly<{ key: string; form: ProposeForm }>>()
  /** The open form, if any. Its content is kept until it is sent, even while the event is closed. */
  const form = computed(() => {
    // An edited form goes before the untouched one, which still has the times from the moment of
    // opening.
    const own = opened.value?.key === eventKey.value ? opened.value.form : undefined
    const kept = proposeForms.get(eventKey.value) ?? own
    return kept && toCalendarZone(kept)
  })
  // Both places must be cleared. If only the kept form were deleted, the one in `opened` would
  // show again with its first values.
  const close = (key: string): void => {
    proposeForms.delete(key)
    if (opened.value?.key === key) opened.value = undefined
  }

  const toInstant = (time: string): string | null => {
    const timeMs = calendarTimeMs(time, calendar.referenceTz)
    return timeMs === null ? null : new Date(timeMs).toISOString()
  }
  const _refWallToUtcIso = (text: string): string | null => (WALL_CLOCK.test(text) ? toInstant(text) : null)
  const toWallClock = (instant: string): string =>
    zonedWallClockISO(new Date(instant), calendar.referenceTz).slice(0, WALL_CLOCK_LENGTH)

  /**
   * Converts a kept form: the calendar may have followed the computer into another zone since the user chose the
   * times.
   */
  const toCalendarZone = (kept: ProposeForm): ProposeForm => {
    // The instant stays and the wall clock moves: 10:00 chosen at UTC+1 becomes 11:00 once the
    // calendar is at UTC+2.
    const zone = calendar.referenceTz
    if (kept.zone === zone) return kept
    const convert = (time: string): string => {
      const timeMs = calendarTimeMs(time, kept.zone)
      // Text that cannot be read as a time is left as it was typed.
      return timeMs === null ? time : toWallClock(new Date(timeMs).toISOString())
    }
    return { ...kept, zone, startLocal: convert(kept.startLocal), endLocal: convert(kept.endLocal) }
  }

  const toggle = (): void => {
    // Closing by the toggle discards the edits as well, so the next opening starts from the
    // event's times.
    if (form.value) {
      close(eventKey.value)
      return
    }
    const { startTime, endTime } = event()
    const startLocal = toWallClock(toInstant(startTime) ?? new Date().toISOString())
    // An unreadable end becomes the start of the Unix epoch, which sorts before a present-day
    // start and is therefore rejected by the next check.
    const end = toWallClock(toInstant(endTime) ?? new Date(0).toISOString())
    // Both texts have the same fixed-width format, so comparing them as strings compares the
    // times. Without a later end, the form opens with end equal to start and cannot be sent until
    // one of them is changed.
    const isEndUsable = end > startLocal
    const seed = { startLocal, endLocal: isEndUsable ? end : startLocal, message: '' }
    opened.value = { key: eventKey.value, form: { ...seed, zone: calendar.referenceTz } }
  }

  const change = (changes: Partial<ProposeForm>): void => {
    // `form.value` is already converted, so the stored times and their `zone` belong together.
    // Changes are ignored while no form is open.
    if (form.value) proposeForms.set(eventKey.value, { ...form.value, ...changes })
  }
  /** The proposed times. Null while they are invalid or equal the present ones. */
  const proposed = computed(() => {
    const [start, end] = [form.value?.startLocal ?? '', form.value?.endLocal ?? ''].map(_refWallToUtcIso)
    const { startTime, endTime } = event()
    // Both are UTC texts by now, so string order is time order and an end at or before the start
    // is refused.
    if (!start || !end || end <= start) return null
    // Only a match of both times counts as unchanged. For a meeting from 10:00 to 11:00, proposing
    // 10:00 to 11:30 is valid.
    return start === toInstant(startTime) && end === toInstant(endTime) ? null : { start, end }
  })

  const send = async (): Promise<void> => {
    const moved = event()
    const key = eventKey.value
    const { id: eventId, source: platform, accountEmail = null } = moved
    // An answer being sent for the same event blocks the proposal too, since both are recorded in
    // the same store.
    if (!form.value || !proposed.value || running.runningAnswer(key)) return
    // Times and message are fixed here, so edits made during sending affect neither the request
    // nor the proposal handed to `onSent`.
    const { start: proposedStart, end: proposedEnd } = proposed.value
    const message = form.value.message.trim() || null
    const isSameUser = notices.fence()
    const tellFailure = notices.prepareFailure()
    track('calendar_event_propose_started', { platform })

    await running.runAnswer(key, 'propose', async () => {
      const { answer } = calendar.changeOwnPart(moved, ({ id }) =>
        callMain(main =>
          main.calendar?.proposeNewTime({
            eventId: id,
            platform,
            proposedStart,
            proposedEnd,
            message,
            accountEmail,
          }),
        ),
      )
      const result = await answer
      if (!isSameUser()) return
      if (!result.success) {
        tellFailure('calendar.popover.proposeFailedToast')
        return
      }
      // A proposal that has been sent also answers the invitation.
      calendar.patchEventResponseStatus(eventId, 'tentative', moved)
      const isComment = result.data.delivery === 'comment'
      const text = t(`calendar.popover.${isComment ? 'proposeCommentSuccessToast' : 'proposeSuccessToast'}`)
      notices.showToast({ tone: 'success', text })
      // Reached only on success. After a failure the form stays open with its content, ready for
      // another try.
      close(key)
      // The view may have moved on to another event during the request. `onSent` would then add
      // this proposal to the wrong event's list.
      if (key !== eventKey.value) return
      onSent({
        id: `local-${Date.now()}`,
        eventId,
        platform: platform === 'outlook' ? 'outlook' : 'google',
        proposedStart,
        proposedEnd,
        originalStart: toInstant(moved.startTime),
        originalEnd: toInstant(moved.endTime),
        message,
        status: 'pending',
        proposerName: null,
        createdAt: new Date().toISOString(),
      })
    })
  }

  return { form, change, canSend: computed(() => proposed.value !== null), toggle, send }
}
