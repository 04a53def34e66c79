/*
 * Checks when the availability section asks for the free times of guests and how it judges them.
 * Each test opens a faked bridge first, then mounts the section with a card from `useCard` and
 * sets by hand the card state that a lookup would otherwise fill. The first test counts the
 * requests that reach the bridge, the second reads the sentence shown to the user.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h } from 'vue'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { calendarEventToQorcal } from '../seeds.ts'
import { useCard } from '../use-card.ts'
import AvailabilitySection from './availability-section.vue'

test('free times of guests are requested only if the backend allows it', async () => {
  // `getInfo` copies this object on each call, so changing the flag later in the test shows up
  // only once the user info is read again.
  const user = { attendeeFreeBusyEnabled: false }
  const dates: string[] = []
  const { push } = openPageBridge({
    tracking: { event: recordCalls().answer },
    userCenter: { getInfo: async () => ({ ...user }) as UserCenterInfo },
    mail: {
      searchContacts: async () => ({ success: true, data: [] }),
      searchContactsRemote: async () => ({ success: true, data: [] }),
    },
    calendar: {
      // The recorded dates show how many requests were made. The refusal does not matter to the
      // test: the region has to appear even if the request fails.
      attendeeFreeBusy: async ({ date }) => {
        dates.push(date)
        return { success: false, error: { message: 'refused' } }
      },
    },
  })
  const event = exampleEvent({ attendees: [{ email: 'ben@example.com', optional: false }] })
  showComponent({
    setup() {
      const card = useCard(calendarEventToQorcal(event, 'modify', 'UTC'))
      card.state.isAccountLookupDone = true
      return () => h(AvailabilitySection, { card })
    },
  })
  const freeTimes = page.getByRole('region', { name: 'Free times' })
  expect([freeTimes.elements(), dates]).toEqual([[], []])

  user.attendeeFreeBusyEnabled = true
  // The event carries no data, so the section can learn of the new flag only through another call
  // of `getInfo`.
  push('userCenter', 'onInfoArrived', undefined)
  await expect.element(freeTimes).toBeVisible()
  // Polled, because the request may reach the bridge later than the region appears.
  await expect.poll(() => dates).toHaveLength(1)
})

test('a meeting that the assistant proposes to move does not make its guests busy', async () => {
  // The block from 10:00 to 11:00 overlaps the proposed 10:30 to 11:30 by half an hour. If it
  // counted, Ben would be busy for the first half of the new time.
  const meeting = { start: '2024-05-06T10:00:00Z', end: '2024-05-06T11:00:00Z', status: 'busy' } as const
  const times = { suggestions: [], queried: 1, total: 1, coverage: 'full', throttled: false } as const
  openPageBridge({
    tracking: { event: recordCalls().answer },
    userCenter: { getInfo: async () => ({ attendeeFreeBusyEnabled: true }) as UserCenterInfo },
    mail: {
      searchContacts: async () => ({ success: true, data: [] }),
      searchContactsRemote: async () => ({ success: true, data: [] }),
    },
    calendar: {
      attendeeFreeBusy: async () => ({
        success: true,
        data: { ...times, schedules: [{ email: 'ben@example.com', status: 'known', blocks: [meeting] }] },
      }),
    },
  })
  const values = {
    action: 'modify',
    provider: 'google',
    'event-id': 'event',
    'start-time': '2024-05-06T10:30',
    'end-time': '2024-05-06T11:30',
    'time-zone-name': 'UTC',
    attendees: 'ben@example.com',
  }
  const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
  showComponent({
    setup() {
      const card = useCard(undefined, tags.join(''))
      const attendees = [{ email: 'ben@example.com', optional: false }]
      // The proposal names its event only by id and gives only the new times. The event set here
      // supplies what the meeting was before the move.
      Object.assign(card.state, { isAccountLookupDone: true, namedEvent: exampleEvent({ attendees }) })
      return () => h(AvailabilitySection, { card })
    },
  })
  await expect.element(page.getByText('Everybody is free from 10:30 to 11:30.')).toBeVisible()
})
