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

test('when guests have time is asked only once the backend allows it', async () => {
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
  push('userCenter', 'onInfoArrived', undefined)
  await expect.element(freeTimes).toBeVisible()
  await expect.poll(() => dates).toHaveLength(1)
})
