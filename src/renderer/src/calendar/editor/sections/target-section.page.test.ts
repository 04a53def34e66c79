/*
 * Checks that the target section explains why no event can be created, but only once the calendar
 * sources are loaded. The test changes the stores after mounting, so the section has to react to
 * them.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { h } from 'vue'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { exampleAccount } from '#tests/support/page/example-folders.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { createSeed } from '../seeds.ts'
import { useCard } from '../use-card.ts'
import TargetSection from './target-section.vue'

test('without a calendar that accepts events, the card says why no event can be created', async () => {
  openPageBridge({})
  showComponent({
    setup() {
      const card = useCard(createSeed('2024-05-06T10:00', '2024-05-06T10:30', 'UTC', null))
      return () => h(TargetSection, { card })
    },
  })
  const reason = page.getByText('Connect a calendar first', { exact: false })
  useAccountsStore().accounts = [exampleAccount('imap', [])]
  // There is an account but no calendar yet. While the sources are still loading, the message
  // would be premature.
  expect(reason.query()).toBeNull()
  useCalendar().calendarSourcesLoaded = true
  await expect.element(reason).toBeVisible()
})
