// Booking a time with the user, from the published link to the cancelled meeting.

import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * The keys double as the field names of the booking form, into which the object is spread.
 */
const GUEST = { name: 'Ximena Quiroga', email: 'xq@quiroga-prints.example' }

// The user's side runs in the window and the guest's side through plain HTTP requests, joined by
// the public address of the link. The link must be saved before that address can be looked up.
test('a link is published, somebody books a time, and the user cancels it', async () => {
  const { app, signIn } = await createMailScreen({ messagesPerMailbox: 1, isLifelike: true })
  await signIn()
  const page = app.page()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('Calendar').click()
  await button('Booking pages').click()
  await button('First conversation').waitFor()

  // The check covers what is on screen at that moment, so it is repeated for the opened form and
  // for further tabs.
  expect(await findAccessibilityFaults(page)).toEqual([])

  await button('New link').click()
  await page.getByLabel('Name', { exact: true }).fill('Garden talk')
  await button('More options').click()
  expect(await findAccessibilityFaults(page)).toEqual([])
  await button('Save').click()
  await page.getByText('Booking link saved').waitFor()
  await button('Garden talk').waitFor()

  const info = await page.evaluate(() => vedovudBridge.calendar.schedulingLinkInfo())
  // Looks the link up by the name just typed, so links that the sample already has do not matter.
  const address = info.success && info.data.links.find(({ name }) => name === 'Garden talk')?.publicUrl
  const slots = await (await fetch(address || '')).text()
  // Takes the first time on offer: from ?start=abc" it captures abc, which is then posted back as
  // the chosen time.
  const start = /\?start=([^"]+)"/.exec(slots)?.[1] ?? ''
  // The notes contain markup, which must later appear in the window as literal text, tags
  // included. As URLSearchParams, the body is sent like an ordinary HTML form.
  const body = new URLSearchParams({ ...GUEST, start, notes: '<b>About roses</b>' })
  expect((await fetch(address || '', { method: 'POST', body })).status).toBe(200)

  await page.getByRole('tab', { name: /Bookings/ }).click()
  // A locator is looked up afresh at each use, so it still finds the booking after the list has
  // changed.
  const booking = page.getByRole('listitem').filter({ hasText: 'Garden talk' })
  await booking.getByRole('button', { name: 'Details' }).click()
  await booking.getByText('<b>About roses</b>').waitFor()
  await booking.getByRole('button', { name: 'Cancel the booking' }).click()
  await booking.getByRole('textbox').fill('Rain')
  // The first press opened the field for the reason. This one, on a button of the same name,
  // confirms the cancellation.
  await booking.getByRole('button', { name: 'Cancel the booking' }).click()
  await booking.getByText('Rain').waitFor()

  await page.getByRole('tab', { name: /Co-hosting/ }).click()
  await page.getByText('Structure clinic').waitFor()
  expect(await findAccessibilityFaults(page)).toEqual([])
  await page.getByRole('tab', { name: /Hours/ }).click()
  await page.getByRole('checkbox', { name: 'Monday' }).waitFor()
  expect(await findAccessibilityFaults(page)).toEqual([])
  await button('Back to the calendar').click()
  // Waits for an event to show, which means that the calendar is back and filled.
  await page.locator('[data-event-id]').first().waitFor()
})
