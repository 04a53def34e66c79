/*
 * Invitations for 250 people go out in batches, and the connection is cut in the middle. The
 * server has then carried out a batch whose answer did not arrive, so the application cannot know
 * about it and the user has to send again. The test compares the requests and the server's list to
 * show that the repeat invites nobody twice.
 */
import { expect, test } from 'vitest'
import { startCampaigns } from '#local-backend/campaigns/campaigns.ts'
import { referrals } from '#local-backend/campaigns/referrals.ts'
import type { ReferralSendRequest } from '#shared/types/referral.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

const SEND = 'POST /api/vu-zodar/referral/v1/send'

test('250 people can be invited, and get one invitation each although the connection was cut', async () => {
  const screen = await createMailScreen()
  const { backend, page } = screen.app
  const books = backend.store.of(referrals)
  startCampaigns(backend.store)
  books.limit = 1_000
  // Starts from an empty list, so the counts below contain only what this test sends.
  books.invited.length = 0
  books.candidates = Array.from({ length: 250 }, (_, index) => ({
    recipient_id: `r${index}`,
    name: `Person ${index}`,
    email: `p${index}@post.example`,
  }))
  await screen.signIn()
  const dialog = page().getByRole('dialog')
  await dialog.getByRole('button', { name: 'Choose people' }).click()

  const button = (name: string) => page().getByRole('button', { name, exact: true })
  await page().getByRole('checkbox', { name: 'Select all' }).check()
  expect(await findAccessibilityFaults(page())).toEqual([])
  // The empty plan lets the first batch pass, so that the cut hits the second one, after the
  // server has carried it out.
  backend.faults.plan(SEND, {})
  backend.faults.plan(SEND, { drop: 'after-effect' })
  await button('Invite 250 people').click()
  expect(await findAccessibilityFaults(page())).toEqual([])
  await button('Send invitations').click()
  await page().getByText('Send them again: nobody gets two.').waitFor()
  // Two batches of 100 have arrived, although the application has seen an answer to only one.
  expect(books.invited).toHaveLength(200)

  await button('Send again').click()
  await page().getByRole('heading', { name: 'Your invitations are out' }).waitFor()
  expect(await findAccessibilityFaults(page())).toEqual([])
  const batches = backend.requests.to(SEND).map(request => request.json() as ReferralSendRequest)
  // The repeat starts from the beginning with the same two bodies. Then come the last 50 people,
  // which makes 2 + 3 = 5 requests.
  expect(batches.slice(2, 4)).toEqual(batches.slice(0, 2))
  expect(batches).toHaveLength(5)
  expect(new Set(books.invited.map(person => person.recipient_id)).size).toBe(250)
  expect(books.invited).toHaveLength(250)

  books.candidates = [{ recipient_id: 'new', name: 'New Person', email: 'new@post.example' }]
  await button('Done').click()
  await screen.lines().first().waitFor()
  await button('Your gift').click()
  await dialog.getByText('You can still get up to').waitFor()
})
