/*
 * Checks the search that asks an assistant on the backend to put results in order of meaning.
 * `openSearch` gives both tests an application with empty mailboxes, a reader for the result list
 * and a count of the requests to the assistant. The first test covers the order, the reuse of an
 * answer and a search without any answer. The second holds back an answer while one user signs out
 * and another signs in.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { sessionIdOf } from '#local-backend/sessions.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

declare const vedovudBridge: VedovudBridge

const JUDGE = 'POST /api/inbox-brain/zara'
/**
 * Never settles, so a request held until then gets neither an answer nor an error.
 */
const NEVER = new Promise(() => undefined)

const openSearch = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const page = screen.app.page()
  const { requests } = screen.app.backend
  const panel = page.getByRole('dialog', { name: 'Search mail and people' })
  const results = panel.locator('.search-result')
  return {
    screen,
    page,
    panel,
    // A label starts with the subject, followed by a comma, so the subjects in these tests must
    // not contain one.
    subjects: () =>
      results.evaluateAll(rows => rows.map(row => row.getAttribute('aria-label')?.split(',')[0])),
    // Counts from the start of the application and over all users, so a test compares it with an
    // earlier value.
    judged: () => requests.to(JUDGE).length,
    /** Fills in the whole text at once, because a pause between two keys would start a search of its own. */
    async searchFor(text: string): Promise<void> {
      await page.getByRole('button', { name: 'Search mail and people' }).click()
      await panel.getByRole('textbox').fill(text)
    },
  }
}

test('a search shows what is meant first, adds matches without a common word, and works without the assistant', async () => {
  const { screen, page, panel, subjects, judged, searchFor } = await openSearch()
  // From newest to oldest the mail is "Site visit", "Your bike is ready", "Bicycle insurance",
  // "Lunch". The order by meaning differs from this, which shows that the results are not just
  // sorted by date.
  const at = (minutesAgo: number) => ({ date: Date.now() - minutesAgo * 60_000 })
  screen.gmail.deliver({ subject: 'Site visit', paragraphs: ['I will come by bike.'], ...at(1) })
  screen.gmail.deliver({ subject: 'Your bike is ready', ...at(2) })
  screen.gmail.deliver({ subject: 'Bicycle insurance', ...at(3) })
  screen.gmail.deliver({ subject: 'Lunch', ...at(4) })
  // Requests for the user fail from the start until `endOutage` is called, so the sign-in and the
  // first mail have to work without that information.
  const endOutage = screen.app.backend.faults.plan('GET /api/user', { answer: json({}, 500) }, 1000)
  await screen.signIn()
  await screen.line('Lunch').waitFor()
  // Only now does the application know whether this user may search by meaning.
  endOutage()
  await page.evaluate(() => vedovudBridge.userCenter.getInfo())

  await searchFor('bike')
  // The first has the word in its subject, the second only in its text, and the third does not
  // have it at all, so it can be found only by its meaning.
  await expect.poll(subjects).toEqual(['Your bike is ready', 'Site visit', 'Bicycle insurance'])
  await panel.getByText('In order of meaning').waitFor()
  await panel.locator('.search-result', { hasText: 'Bicycle' }).getByText('Also found').waitFor()
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme })
    const faults = await findAccessibilityFaults(page)
    // The label of a result has only its subject and sender, so that a screen reader does not read each preview.
    expect(
      faults.filter(fault => !fault.startsWith('label-content-name-mismatch')),
      colorScheme,
    ).toEqual([])
  }

  const paid = judged()
  const field = panel.getByRole('textbox')
  await field.fill('BIKE')
  await expect.poll(() => panel.locator('mark').first().innerText()).toBe('bike')
  await expect.poll(subjects).toEqual(['Your bike is ready', 'Site visit', 'Bicycle insurance'])
  // The same word in capitals keeps the order of meaning without another request to the assistant.
  expect(judged()).toBe(paid)

  // Both requests stay open, so what follows must come from the words alone: newest first, and
  // without "Bicycle insurance", which does not contain "bik".
  screen.app.backend.faults.plan(JUDGE, { heldUntil: NEVER }, 2)
  await field.fill('bik')
  await expect.poll(subjects).toEqual(['Site visit', 'Your bike is ready'])
  expect(await panel.getByText('In order of meaning').count()).toBe(0)
})

test('the search of the next user never includes mail of the one before', async () => {
  const { screen, page, subjects, judged, searchFor } = await openSearch()
  const { backend } = screen.app
  screen.gmail.deliver({ subject: 'Secret bike' })
  screen.gmail.deliver({ subject: 'Secret bicycle' })
  // This user has no mail, so any result would belong to the user before.
  const next = backend.users.add(
    { name: 'Noor Vale', email: 'noor@mailmoor.example' },
    { messagesPerMailbox: 0 },
  )
  await screen.signIn()
  await screen.line('Secret bicycle').waitFor()

  const released = Promise.withResolvers<void>()
  // The empty plan lets the first request pass unchanged, so that the hold in the next plan falls
  // on the second.
  backend.faults.plan(JUDGE, {})
  backend.faults.plan(JUDGE, { heldUntil: released.promise })
  await searchFor('bike')
  // The second request carries the message that lacks the searched word. It stays unanswered
  // during the change of users.
  const sweep = await backend.requests.waitFor(JUDGE, 2)
  expect(String(sweep.body)).toContain('Secret bicycle')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Mara Ellison', exact: true }).click()
  await page.getByRole('button', { name: 'Sign out', exact: true }).click()
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  await screen.browser.signIn(screen.app, next.user.name)
  await page.getByRole('button', { name: next.user.name, exact: true }).waitFor()
  // Only now does the answer to the first user's search arrive, when the second user is already
  // signed in.
  released.resolve()
  await searchFor('bike')
  await page.getByText('Nothing found for “bike”').waitFor()
  expect(await subjects()).toEqual([])
  // Requests are told apart by session, because both users reach the same route. Those of the
  // second user must not carry the first one's mail.
  const sent = backend.requests.to(JUDGE).filter(request => sessionIdOf(request) !== sessionIdOf(sweep))
  expect(sent.map(({ body }) => String(body)).join()).not.toContain('Secret')
  expect(judged()).toBeGreaterThanOrEqual(2)
})
