// The meetings among the to-dos, together with their calendar events.

import { computed } from 'vue'
import { useEventOpenings } from '#renderer/calendar/event-openings.ts'
import { startOfDay } from '#renderer/composables/today.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { getDateTimeFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import type { IconName } from '#renderer/core/icons.ts'
import { resolveEventMeeting } from '#shared/calendar/meeting-links.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { CalendarFollowUp } from '../todo-pill.ts'
import type { FeedContext } from './context.ts'
import { _fallbackCalendarEvent, findEventCopy } from './known-event.ts'
import { _upcomingBadgeStateAt, _upcomingEndedAt, meetingEndMs, meetingStartMs } from './meeting-times.ts'
import type { navigation } from './navigation.ts'
import { clockFormat } from './row-texts.ts'
import { isCalendarEventRow } from './todo-facts.ts'

/** The server lists meetings several days in advance. */
const DAYS_READ = 7

type FollowUpKind = CalendarFollowUp['kind']

const FOLLOW_UPS: Readonly<Record<FollowUpKind, Readonly<{ icon: IconName; textKey: string }>>> = {
  'cal-join': { icon: 'external', textKey: 'calendar.popover.join' },
  'cal-respond': { icon: 'check', textKey: 'agent.home.quick.rsvp' },
  'cal-modify': { icon: 'pen', textKey: 'calendar.contextMenu.edit' },
  'cal-delete': { icon: 'trash', textKey: 'calendar.contextMenu.delete' },
  'cal-attach': { icon: 'agent', textKey: 'calendar.popover.attachToAgent' },
}

export const meetings = ({ state, actions }: FeedContext<typeof navigation>) => {
  const { t, n } = i18n.global
  const openings = useEventOpenings()

  const calendarEventForTodo = ({ meta }: AgentTodo): CalendarEvent | null =>
    findEventCopy(state.calendarEvents, meta.eventId, meta.accountEmail)
  /** Falls back to an event that is built from the to-do. */
  const calendarEventOrFallback = (todo: AgentTodo): CalendarEvent =>
    calendarEventForTodo(todo) ?? _fallbackCalendarEvent(todo)

  const previewIsCalendar = computed(() => {
    const todo = actions.previewTodo.value
    return todo !== null && isCalendarEventRow(todo)
  })
  /** The event of a meeting in the preview. */
  const previewCalendarEvent = computed(() => {
    const todo = actions.previewTodo.value
    return todo && previewIsCalendar.value ? calendarEventOrFallback(todo) : null
  })
  /** The event of an e-mail invitation in the preview. */
  const previewInviteEvent = computed(() =>
    previewIsCalendar.value ? null : (state.inviteEvents.get(state.previewTodoId ?? '') ?? null),
  )

  const followUpsOf = (event: CalendarEvent): readonly FollowUpKind[] => {
    const { canRsvp, canEdit, canDelete } = openings.permissionsOf(event)
    // If no calendar contains the event, the user can only answer the invitation.
    const isListed = event.accountId !== undefined
    const offered: Readonly<Record<FollowUpKind, boolean>> = {
      'cal-join': resolveEventMeeting(event) !== null,
      'cal-respond': isListed ? canRsvp : !previewIsCalendar.value,
      'cal-modify': isListed && canEdit,
      'cal-delete': isListed && canDelete,
      'cal-attach': openings.attachmentOf(event) !== null,
    }
    return (Object.keys(offered) as FollowUpKind[]).filter(kind => offered[kind])
  }

  return {
    /** Returns null for a meeting without a badge. */
    upcomingBadge(todo: AgentTodo) {
      const badge = _upcomingBadgeStateAt(todo, state.nowTick)
      if (badge?.kind !== 'in') return badge && { kind: badge.kind, label: t('agent.home.upcoming.live') }
      const hours = Math.floor(badge.minutes / 60)
      // For a meeting on another day, the time label is more useful.
      if (hours >= 24) return null
      const [h, m] = [n(hours), n(badge.minutes % 60)]
      const label = hours
        ? t('agent.home.upcoming.inHours', { h, m })
        : t('agent.home.upcoming.inMinutes', { m })
      return { kind: badge.kind, label }
    },
    upcomingEnded: (todo: AgentTodo): boolean => _upcomingEndedAt(todo, state.nowTick),

    /** The start of the meeting, or "all day". */
    upcomingTimeLabel(todo: AgentTodo): string {
      const startMs = meetingStartMs(todo)
      if (!startMs) return ''
      const time = todo.isAllDay ? t('agent.qorcal.allDay') : clockFormat().format(startMs)
      const isToday = startMs < startOfDay(new Date(state.nowTick), 1)
      return isToday ? time : `${getDateTimeFormat(uiLocale(), { weekday: 'short' }).format(startMs)} ${time}`
    },
    /** The start and end of the meeting. */
    upcomingWindowLabel(todo: AgentTodo): string {
      const startMs = meetingStartMs(todo)
      if (!startMs) return ''
      if (todo.isAllDay) return t('agent.qorcal.allDay')
      return clockFormat().formatRange(startMs, Math.max(startMs, meetingEndMs(todo)))
    },
    /** Returns a CSS colour. */
    calendarColorForTodo: (todo: AgentTodo): string => openings.colourOf(calendarEventOrFallback(todo)),

    calendarEventForTodo,
    calendarEventOrFallback,
    previewIsCalendar,
    previewCalendarEvent,
    previewInviteEvent,
    /** Pass the event in the preview, because the calendar may know more about it than the to-do. */
    previewCalendarFollowUps: (event: CalendarEvent): readonly CalendarFollowUp[] =>
      followUpsOf(event).map(kind => {
        const { icon, textKey } = FOLLOW_UPS[kind]
        return { key: kind, kind, icon, label: t(textKey) }
      }),

    async loadTodayEvents(): Promise<void> {
      const today = new Date()
      const [start, end] = [startOfDay(today), startOfDay(today, DAYS_READ)].map(ms =>
        new Date(ms).toISOString(),
      ) as [string, string]
      const answer = await callMain(main =>
        main.calendar?.listEventsCached({ start, end, timezone: systemTimeZone() }),
      )
      if (answer.success) state.calendarEvents = answer.data.events
    },
  }
}
