/*
 * Builds calendar states and compares the results of paneCover and paneLine for each one as a
 * pair. Both functions get the same state, so a row also shows that the other message stays away.
 * The rows copy one of two base states and change only the fields that decide the case.
 */
import { expect, test } from 'vitest'
import type { CalendarPlatformConnection } from '#shared/types/calendar-accounts.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { paneCover, paneLine } from './pane-condition.ts'

const away: CalendarPlatformConnection = { connected: false, oauthUrl: null }
const blocked: CalendarPlatformConnection = { ...away, connectionState: 'blocked_by_org_policy' }

const connected = {
  connection: { google: { ...away, connected: true }, outlook: away, anyConnected: true },
  hasFetchedConnection: true,
  hasFetchedSubscriptions: true,
  sourcesConnected: false,
  events: [exampleEvent({})],
  isLoading: false,
  isRefreshing: false,
  errorMessage: null,
}
/**
 * Both hasFetched flags stay true here, which paneCover requires before it answers 'connect'. The
 * error message with no events shows that 'connect' takes precedence over 'failed'.
 */
const unconnected = {
  ...connected,
  connection: { google: away, outlook: away, anyConnected: false },
  events: [],
  errorMessage: 'No calendar is connected',
}

// The message 'Offline' gives 'failed' without events, but 'refreshFailed' below one event. While
// isRefreshing is true, the same message gives 'refreshing', because paneLine tests that flag
// first.
test.each([
  ['a calendar with events', connected, null, null],
  ['an empty one', { ...connected, events: [] }, null, null],
  ['nothing connected', unconnected, 'connect', null],
  ['a subscription alone', { ...unconnected, sourcesConnected: true, errorMessage: null }, null, null],
  ['nobody knows yet', { ...unconnected, hasFetchedConnection: false, errorMessage: null }, null, null],
  [
    'a provider that the organization blocks',
    { ...unconnected, connection: { google: away, outlook: blocked, anyConnected: false } },
    'blocked',
    null,
  ],
  ['a failed load', { ...connected, events: [], errorMessage: 'Offline' }, 'failed', null],
  ['a failed refresh', { ...connected, errorMessage: 'Offline' }, null, 'refreshFailed'],
  ['the next try', { ...connected, errorMessage: 'Offline', isRefreshing: true }, null, 'refreshing'],
  ['the first load', { ...connected, events: [], isLoading: true }, null, 'loading'],
])('%s', (_what, calendar, cover, line) => {
  expect([paneCover(calendar), paneLine(calendar)]).toEqual([cover, line])
})
