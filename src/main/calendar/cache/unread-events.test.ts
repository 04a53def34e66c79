/*
 * Checks that cached events of a mailbox whose calendars could not be read are added to an
 * otherwise empty answer, within the limits of the request.
 */
import { expect, test } from 'vitest'
import { exampleEvent } from '#tests/support/example-event.ts'
import { _preserveUnreadEvents } from './unread-events.ts'

const WEEK = { start: '2024-05-05T00:00:00.000Z', end: '2024-05-12T00:00:00.000Z', timezone: 'UTC' }
const MAILBOX = 'imap-ada@example.com'
const log = { debug() {}, info() {}, warn() {}, error() {} }

const cached = ['home', 'garden'].map(calendarId =>
  exampleEvent({ id: `imap-caldav:${calendarId}`, source: 'caldav', accountId: MAILBOX, calendarId }),
)

// With the scope `gmail-a`/`team` no scope names the mailbox, so both events stay.
// `MAILBOX`/`home` does name it, so `garden` is dropped.
test.each([
  ['all calendars', undefined, ['home', 'garden']],
  ['those of other accounts, as its own are not listed', ['gmail-a', 'team'], ['home', 'garden']],
  ['one of its own', [MAILBOX, 'home'], ['home']],
])(
  'an account whose calendars cannot be read keeps its events when %s are requested',
  async (_, asked, kept) => {
    // Without `asked`, `request` is undefined and its spread adds nothing, so the call gets only
    // the week.
    const [accountId = '', calendarId = ''] = asked ?? []
    const request = asked && { calendarIds: [calendarId], calendarScopes: [{ accountId, calendarId }] }
    const answer = { events: [], unavailableImapAccountIds: [MAILBOX] }
    const completed = await _preserveUnreadEvents(answer, { ...WEEK, ...request }, async () => cached, log)
    expect(completed.answer.events.map(event => event.calendarId)).toEqual(kept)
  },
)
