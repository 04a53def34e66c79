/*
 * Covers the checkboxes for guest permissions on the card of a new event: saving and forgetting a
 * default by keyboard, and the way one permission implies another. Both tests put an account into
 * the card state before the section is rendered.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { ACCOUNT } from '#tests/support/page/calendar-card.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { createSeed } from '../seeds.ts'
import { useCard } from '../use-card.ts'
import PermissionsSection from './permissions-section.vue'

test('guest permissions can be saved as default and removed again by keyboard', async () => {
  openPageBridge({
    tracking: { event: recordCalls().answer },
    config: { setCalendarGuestPermissionDefaults: async () => true },
  })
  showComponent({
    setup() {
      const card = useCard(createSeed('2024-05-06T10:00', '2024-05-06T10:30', 'UTC', ACCOUNT.id))
      card.state.account = ACCOUNT
      return () => h(PermissionsSection, { card })
    },
  })
  const mayInvite = page.getByRole('checkbox', { name: 'Invite others' })
  await mayInvite.click()
  await userEvent.tab()
  await userEvent.tab()
  await userEvent.keyboard('{Enter}')
  // Saving must leave the focus on the button that undoes it, because the next Enter goes to
  // whatever has the focus.
  await expect.element(page.getByRole('button', { name: 'Forget as my default' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(mayInvite).toBeChecked()
  // The button that was just pressed is gone now. The focus has to land on a checkbox, or a
  // keyboard user would lose their place.
  await expect.element(page.getByRole('checkbox', { name: 'Change the event' })).toHaveFocus()
  expect(page.getByRole('button').elements()).toEqual([])
})

test('guests who may change an event may also do everything else, whatever the calendar says', async () => {
  openPageBridge({})
  showComponent({
    setup() {
      const card = useCard(createSeed('2024-05-06T10:00', '2024-05-06T10:30', 'UTC', ACCOUNT.id))
      // The two values contradict each other on purpose: guests may change the event but may not
      // invite others. The checkbox must follow the wider permission and be locked.
      const guestPermissions = { ...card.state.guestPermissions, guestsCanModify: true }
      Object.assign(card.state, {
        account: ACCOUNT,
        guestPermissions: { ...guestPermissions, guestsCanInviteOthers: false },
      })
      return () => h(PermissionsSection, { card })
    },
  })
  const mayInvite = page.getByRole('checkbox', { name: 'Invite others' })
  await expect.element(mayInvite).toBeChecked()
  await expect.element(mayInvite).toBeDisabled()
  await page.getByRole('checkbox', { name: 'Change the event' }).click()
  // The stored false shows again, so the wider permission only covered it and did not overwrite
  // it.
  await expect.element(mayInvite).not.toBeChecked()
})
