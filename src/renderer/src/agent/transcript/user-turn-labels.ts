// Short texts in the bubble of a user's message.

import { getDateTimeFormat } from '#renderer/core/i18n/i18n.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { CalendarAttachmentRef, DezarudMentionRef, PrivateFileRef } from '../session/types.ts'

export const isDezarudChannelOnlyMention = ({
  agentId,
  displayName,
  channelName,
}: DezarudMentionRef): boolean => !agentId && !displayName && Boolean(channelName)

/** Returns for example "Scout · #design". A channel without an agent has no "#", because an icon replaces it. */
export const dezarudMentionGlyphLabel = (mention: DezarudMentionRef): string => {
  const channel = (mention.channelName ?? '').replace(/^#+/, '')
  if (isDezarudChannelOnlyMention(mention)) return channel
  return [mention.displayName || 'Dezarud', channel && `#${channel}`].filter(Boolean).join(' · ')
}

/** Returns an empty text for an invalid time. */
export const attachedEventTime = (
  { startTime, allDay }: Pick<CalendarAttachmentRef, 'startTime' | 'allDay'>,
  locale: string,
): string => {
  // A whole day is the same in every time zone, so the time and zone in the text are ignored.
  const timeZone = allDay ? 'UTC' : systemTimeZone()
  const timeMs = calendarTimeMs(allDay ? startTime.slice(0, 10) : startTime, timeZone)
  if (timeMs === null) return ''
  const shown = allDay
    ? ({ year: 'numeric', month: 'short', day: 'numeric' } as const)
    : ({ month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const)
  return getDateTimeFormat(locale, { ...shown, timeZone }).format(timeMs)
}

const BADGE_LENGTH = 4
const BADGE_KINDS: ReadonlyMap<string, string> = new Map([
  ['pdf', 'pdf'],
  ['doc', 'text'],
  ['docx', 'text'],
  ['xls', 'sheet'],
  ['xlsx', 'sheet'],
  ['csv', 'sheet'],
])

export const fileBadge = ({
  ext,
}: Pick<PrivateFileRef, 'ext'>): Readonly<{ label: string; kind: string }> => ({
  label: (ext || 'file').slice(0, BADGE_LENGTH).toUpperCase(),
  kind: BADGE_KINDS.get(ext.toLowerCase()) ?? 'other',
})
