import { eventsOf } from '#shared/telemetry/build-event.ts'
import * as calendarEvents from '#shared/telemetry/calendar-events.ts'
import { createFacade } from '#shared/telemetry/create-facade.ts'
import { sending } from './use-tracking.ts'

const calendarEvent = eventsOf('calendar')

/** What the calendar screens and their settings report, an operation an event. */
export const calendarTelemetry = {
  ...createFacade('Calendar', calendarEvents, sending),
  freeBusyTimeAdjusted: sending((method: string) => calendarEvents.buildFreeBusyTimeAdjusted({ method })),
  freeBusyDayNav: sending((direction: string) => calendarEvents.buildFreeBusyDayNav({ direction })),
  freeBusyViewToggled: sending((view: 'full_day' | 'work_hours') =>
    calendarEvents.buildFreeBusyViewToggled({ view }),
  ),
  agendaEmptyShown: sending((daysLoaded: number) => calendarEvents.buildAgendaEmptyShown({ daysLoaded })),

  accountBannerShown: sending((kind: string, platform: string) =>
    calendarEvent('calendar_account_banner_shown', { kind, platform }),
  ),
  accountBannerClicked: sending((kind: string, action: string, platform: string) =>
    calendarEvent('calendar_account_banner_clicked', { kind, action, platform }),
  ),

  /** Days count from Sunday, which is 0. */
  weekStartChanged: sending((day: number) =>
    calendarEvent('settings_week_start_changed', { week_start: day === 1 ? 'monday' : 'sunday' }),
  ),
  hideWeekendsChanged: sending((enabled: boolean) =>
    calendarEvent('settings_hide_weekends_changed', { enabled: String(enabled) }),
  ),
  autoOnlineMeetingChanged: sending((enabled: boolean) =>
    calendarEvent('settings_auto_online_meeting_changed', { enabled: String(enabled) }),
  ),

  eventEditOpened: sending((platform: string, source: string) =>
    calendarEvent('calendar_event_edit_opened', { platform, source }),
  ),
  eventForwardClicked: sending((platform: string, origin: string, route: string) =>
    calendarEvent('calendar_event_forward_clicked', { platform, origin, route }),
  ),
  eventReflectedInPlanner: sending((isAllDay: boolean) =>
    calendarEvent('cal_timezone_planner_event_reflected', { all_day: String(isAllDay) }),
  ),
  eventCreateOpened: sending((source: string) => calendarEvent('calendar_event_create_opened', { source })),
  slotSelected: sending((source: string) => calendarEvent('calendar_slot_selected', { source })),
  eventRescheduled: sending((mode: string, scope: string, provider: string) =>
    calendarEvent('calendar_event_rescheduled', { mode, scope, provider }),
  ),
  rescheduleRejected: sending((reason: string, mode: string, provider: string) =>
    calendarEvent('calendar_reschedule_rejected', { reason, mode, provider }),
  ),
} as const
