// Finds what is behind an address to which the user wants to subscribe. Only the sample's own addresses
// exist, and no connection is made. All others are refused with the error codes that clients know.

import { emailDomain } from '#shared/mail/addresses.ts'
import {
  SAMPLE_CALENDAR_SERVERS,
  SAMPLE_FEED,
  type SampleCalendarServer,
} from '../sample/calendars/sources.ts'
import { calendarRefusal } from './calendar-refusal.ts'

type Target = Readonly<{ kind: 'ics' }> | Readonly<{ kind: 'caldav'; server: SampleCalendarServer }>

const PRIVATE_HOST =
  /^(localhost|.*\.(localhost|local|internal)|127\..*|10\..*|192\.168\..*|172\.(1[6-9]|2\d|3[01])\..*|169\.254\..*|\[.*\])$/

const REFUSALS = {
  privateNetwork: [403, 'network_policy', 'Addresses in a private network are not allowed'],
  notFound: [404, 'not_found', 'The calendar was not found at this address'],
  notCalendar: [422, 'not_a_calendar', 'This address did not return a calendar'],
  tooLarge: [422, 'feed_too_large', 'This calendar is too large'],
  silent: [504, 'timeout', 'The server did not respond in time'],
  unreachable: [502, 'unreachable', 'The server could not be reached'],
} as const

/** Other pages on the feed's server, each with the reason why it is refused. */
const OTHER_PAGES: ReadonlyMap<string, keyof typeof REFUSALS> = new Map([
  ['/', 'notCalendar'],
  ['/archive.ics', 'tooLarge'],
  ['/slow.ics', 'silent'],
])

const refuse = (reason: keyof typeof REFUSALS) => {
  const [httpStatus, code, message] = REFUSALS[reason]
  return calendarRefusal(httpStatus, code, message)
}

export const findTarget = (input: string): Target => {
  const text = input.trim().replace(/^webcals?:/i, 'https:')
  const domain = /^[^\s/]+@[^\s/]+$/.test(text) ? emailDomain(text) : undefined
  const url = URL.parse(text.includes('://') ? text : `https://${domain ?? text}`)
  if (!url) throw refuse('notFound')
  const { hostname, pathname } = url
  if (PRIVATE_HOST.test(hostname)) throw refuse('privateNetwork')
  const server = SAMPLE_CALENDAR_SERVERS.find(({ host, emailDomain }) =>
    domain === undefined ? host === hostname : emailDomain === domain,
  )
  if (server) return { kind: 'caldav', server }
  if (hostname !== SAMPLE_FEED.host) throw refuse('unreachable')
  if (pathname !== SAMPLE_FEED.path) throw refuse(OTHER_PAGES.get(pathname) ?? 'notFound')
  return { kind: 'ics' }
}
