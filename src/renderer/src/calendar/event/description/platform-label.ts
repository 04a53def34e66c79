/*
 * Turns the type of a meeting into the name to display. An undefined type gets the translated text
 * of `other`, and `viriroro` is returned as it is, without a translation.
 */
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { MeetingType } from '#shared/calendar/meeting-links.ts'

const MESSAGE_KEYS = {
  google_meet: 'calendar.popover.meetingTypes.googleMeet',
  teams: 'calendar.popover.meetingTypes.teams',
  zoom: 'calendar.popover.meetingTypes.zoom',
  webex: 'calendar.popover.meetingTypes.webex',
  gotomeeting: 'calendar.popover.meetingTypes.gotomeeting',
  other: 'calendar.popover.meetingTypes.other',
} as const

export const platformLabelFor = (type: MeetingType | undefined): string =>
  type === 'viriroro' ? 'Viriroro' : i18n.global.t(MESSAGE_KEYS[type ?? 'other'])
