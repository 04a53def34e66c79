// Prepares an e-mail to the people of an event for the composer.

import { buildSimpleQuoteBlock } from '#renderer/compose/quote-block.ts'
import { i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { writtenTitle } from '#shared/calendar/event-title.ts'
import { isCalendarAddress, isSameMailbox } from '#shared/mail/addresses.ts'
import { plainToHtml } from '#shared/mail/plain-html.ts'
import { buildReplySubject } from '#shared/mail/reply-subject.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { describeWhen } from './event-when.ts'

export type EventReplyMode = 'reply' | 'reply-all'

/** `body` is HTML. */
export type EventReplySeed = Readonly<{ to: readonly string[]; subject: string; body: string }>

/** The organiser's address, unless the organiser is the user. */
export const collectEventReplyTo = (event: CalendarEvent): readonly string[] =>
  listOthers(event, [event.organizerEmail])

/**
 * The addresses of the organiser, who comes first, and of all guests. Meeting rooms are left out: they read no mail.
 */
export const collectEventReplyAllTo = (event: CalendarEvent): readonly string[] =>
  listOthers(event, [event.organizerEmail, ...(event.attendees ?? []).map(({ email }) => email)])

const listOthers = (
  { accountEmail }: CalendarEvent,
  addresses: readonly (string | undefined)[],
): readonly string[] => {
  const others = new Map<string, string>()
  for (const address of addresses) {
    const written = address?.trim() ?? ''
    const key = written.toLowerCase()
    if (!written || isSameMailbox(written, accountEmail) || isCalendarAddress(written)) continue
    if (!others.has(key)) others.set(key, written)
  }
  return [...others.values()]
}

/** Null when there is nobody to write to. */
export const buildEventReplyComposeSeed = (
  event: CalendarEvent,
  referenceTz: string,
  mode: EventReplyMode = 'reply',
): EventReplySeed | null => {
  const to = mode === 'reply-all' ? collectEventReplyAllTo(event) : collectEventReplyTo(event)
  if (to.length === 0) return null
  const { t } = i18n.global
  const { date, range, zoneLabel } = describeWhen(event, referenceTz, uiLocale())
  const when = [date, range, zoneLabel].filter(Boolean).join(' ')
  const where = event.location?.trim()
  const title = writtenTitle(event.title)
  const lines = [
    title.trim() || t('calendar.eventReply.untitled'),
    when && `${t('calendar.eventReply.when')} ${when}`,
    where && `${t('calendar.eventReply.where')} ${where}`,
  ]
  return {
    to,
    subject: buildReplySubject(title),
    body: buildSimpleQuoteBlock(plainToHtml(lines.filter(Boolean).join('\n'))),
  }
}
