/*
 * Checks in a real browser how keyboard focus moves when the user starts to cancel a booking and
 * then keeps it. The card gets a hand-made reactive panel state, which the test changes directly
 * to play the end of another cancellation. The steps build on each other, since each one starts
 * from the focus that the previous one left.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { reactive } from 'vue'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import BookingCard from './booking-card.vue'

test('cancelling a booking focuses the field for the reason, and keeping the booking returns the focus', async () => {
  openPageBridge({})
  const [startTime, endTime] = ['2027-03-01T09:00:00Z', '2027-03-01T09:30:00Z']
  const booking = { id: 'tea', eventTypeName: 'Tea', inviteeEmail: 'ada@guest.example', status: 'confirmed' }
  // The guest has left the only question unanswered.
  const answers = { topic: '' }
  // Another booking is being cancelled from the start, which must not stop the user from opening
  // the field for the reason.
  const state = reactive({
    eventTypes: [],
    cancelTargetId: null,
    cancelReason: '',
    cancellingId: 'other' as string | null,
  })
  showComponent(BookingCard, {
    booking: { ...booking, startTime, endTime, answers, inviteeTimezone: 'America/Sao_Paulo' },
    panel: { state },
  })
  await expect.element(page.getByText(/Guest in São Paulo$/)).toBeVisible()
  // A blank answer leaves nothing to show, so there is no button for details.
  await expect.element(page.getByRole('button', { name: 'Details' })).not.toBeInTheDocument()
  // A locator searches again at each use, so it finds the button with this name both before and
  // after the field opens.
  const cancel = page.getByRole('button', { name: 'Cancel the booking' })
  await cancel.click()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  // Cancellations run one at a time, so a second click would be ignored.
  await expect.element(cancel).toBeDisabled()
  state.cancellingId = null
  await expect.element(cancel).toBeEnabled()
  // Tab moves from the field to the button that keeps the booking, and Enter presses it.
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(page.getByRole('textbox')).not.toBeInTheDocument()
  await expect.element(cancel).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  // Escape closes the field as well and must return the focus in the same way.
  await userEvent.keyboard('{Escape}')
  await expect.element(cancel).toHaveFocus()
})
