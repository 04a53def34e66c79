/*
 * Reports what users do on the calendar screens and in their settings. The facade makes its
 * functions from the shared calendar events. Four more take plain arguments and pass them to a
 * builder as named properties, and the rest name their event here through `calendarEvent`. Each
 * function goes through `createTracker`, which builds the event and hands it to `track` without
 * waiting for an answer. The members written out here come after the spread, so they would win
 * over a facade member of the same name. Flags are sent as the words "true" and "false", not as
 * booleans.
 */
import { eventsOf } from '#shared/telemetry/build-event.ts'
import * as calendarEvents from '#shared/telemetry/calendar-events.ts'
import { createFacade } from '#shared/telemetry/create-facade.ts'
import { createTracker } from './use-tracking.ts'

/**
 * Events built with this carry the domain `calendar` whatever their name starts with:
 * `hideWeekendsChanged(true)` sends `settings_hide_weekends_changed` with `domain: 'calendar'`,
 * `event_version: 1` and `enabled: 'true'`.
 */
const calendarEvent = eventsOf('calendar')

/** What the calendar screens and their settings report, an operation an event. */
export const calendarTelemetry = {
  ...createFacade('Calendar', calendarEvents, createTracker),
  freeBusyTimeAdjusted: createTracker((method: string) =>
    calendarEvents.buildFreeBusyTimeAdjusted({ method }),
  ),
  freeBusyDayNav: createTracker((direction: string) => calendarEvents.buildFreeBusyDayNav({ direction })),
  freeBusyViewToggled: createTracker((view: 'full_day' | 'work_hours') =>
    calendarEvents.buildFreeBusyViewToggled({ view }),
  ),
  agendaEmptyShown: createTracker((daysLoaded: number) =>
    calendarEvents.buildAgendaEmptyShown({ daysLoaded }),
  ),

  accountBannerShown: createTracker((kind: string, platform: string) =>
    calendarEvent('calendar_account_banner_shown', { kind, platform }),
  ),
  accountBannerClicked: createTracker((kind: string, action: string, platform: string) =>
    calendarEvent('calendar_account_banner_clicked', { kind, action, platform }),
  ),

  /** Days count from Sunday, which is 0. */
  weekStartChanged: createTracker((day: number) =>
    calendarEvent('settings_week_start_changed', { week_start: day === 1 ? 'monday' : 'sunday' }),
  ),
  hideWeekendsChanged: createTracker((enabled: boolean) =>
    calendarEvent('settings_hide_weekends_changed', { enabled: String(enabled) }),
  ),
  autoOnlineMeetingChanged: createTracker((enabled: boolean) =>
    calendarEvent('settings_auto_online_meeting_changed', { enabled: String(enabled) }),
  ),

  eventEditOpened: createTracker((platform: string, source: string) =>
    calendarEvent('calendar_event_edit_opened', { platform, source }),
  ),
  eventForwardClicked: createTracker((platform: string, origin: string, route: string) =>
    calendarEvent('calendar_event_forward_clicked', { platform, origin, route }),
  ),
  eventReflectedInPlanner: createTracker((isAllDay: boolean) =>
    calendarEvent('cal_timezone_planner_event_reflected', { all_day: String(isAllDay) }),
  ),
  eventCreateOpened: createTracker((source: string) =>
    calendarEvent('calendar_event_create_opened', { source }),
  ),
  slotSelected: createTracker((source: string) => calendarEvent('calendar_slot_selected', { source })),
  eventRescheduled: createTracker((mode: string, scope: string, provider: string) =>
    calendarEvent('calendar_event_rescheduled', { mode, scope, provider }),
  ),
  rescheduleRejected: createTracker((reason: string, mode: string, provider: string) =>
    calendarEvent('calendar_reschedule_rejected', { reason, mode, provider }),
  ),
} as const
