/*
 * Runs the referral page against the real main-process handlers and the local backend, so that
 * what the user sees can be compared with what the backend has stored. `openReferral` builds a new
 * world at each call and returns the page together with the backend's books, the posted sends and
 * the recorded events. The tests plan faults for a route before they press the button. Some hold
 * an answer back with a promise, which fixes the order of two overlapping requests instead of
 * leaving it to timing.
 */
import { createPinia, disposePinia, setActivePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { json } from '#local-backend/answers.ts'
import { startCampaigns } from '#local-backend/campaigns/campaigns.ts'
import { referrals } from '#local-backend/campaigns/referrals.ts'
import { referralHandlers } from '#main/app/bridge/account/campaign-handlers.ts'
import { VedovudAugustPromotionService } from '#main/session/promotion.ts'
import { ReferralService } from '#main/session/referral/referral-service.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { ReferralSendRequest } from '#shared/types/referral.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useAugustCampaignStore } from '../campaign-store.ts'
import { useReferral } from './use-referral.ts'

const OVERVIEW = 'GET /api/vu-zodar/referral/v1/overview'
const HISTORY = 'GET /api/vu-zodar/referral/v1/history'
const SEND = 'POST /api/vu-zodar/referral/v1/send'

/** Opens the page on the real client and backend, for a user who can invite so many people. */
const openReferral = async ({ people = 3, invited = 0 } = {}) => {
  const opened = await openMailApi({ messagesPerMailbox: 0 })
  const { backend } = opened
  startCampaigns(backend.store)
  const books = backend.store.of(referrals)
  const person = (id: string) => ({ recipient_id: id, name: `Person ${id}`, email: `${id}@post.example` })
  // Far above the 250 people of the largest case, so that this limit does not cut a send short.
  books.limit = 1_000
  books.candidates = Array.from({ length: people }, (_, index) => person(`r${index}`))
  // Emptied and filled in place, so the array stays the same object. The ids begin with `i`, those
  // of the candidates with `r`, so nobody is in both lists from the start.
  books.invited.splice(
    0,
    books.invited.length,
    ...Array.from({ length: invited }, (_, index) => ({
      ...person(`i${index}`),
      accepted_at: '2026-08-01T00:00:00Z',
    })),
  )

  // An object, because the handlers read the id anew through `getSessionId`: a test can change it
  // while a request is running.
  const session = { id: opened.auth.getSessionId() }
  const { getOverview, getHistoryPage, send } = referralHandlers({
    auth: { getSessionId: () => session.id },
    referral: new ReferralService(opened),
    promotion: new VedovudAugustPromotionService(opened),
  })
  const { window } = createTestWindow()
  const events: string[] = []
  openPageBridge({
    referral: {
      getOverview,
      getHistoryPage: cursor => getHistoryPage(window, cursor),
      send: request => send(window, request),
    },
    tracking: {
      event(name, { action, code }) {
        // Shortens an event to one line and leaves out empty parts: `referral_send_failed` with an
        // action `retry` and a code `E1` becomes `send_failed retry E1`.
        events.push([name.replace('referral_', ''), action, code].filter(Boolean).join(' '))
        return { success: true, data: true }
      },
    },
  })
  vi.stubGlobal('localStorage', createMemoryStorage())
  const pinia = createPinia()
  // Outside a component, a store is looked up in the active pinia, so this comes before the page
  // and before a test's own `useAugustCampaignStore()`.
  setActivePinia(pinia)
  // Stands in for the component: the watchers of the page belong to this scope and end with
  // `scope.stop()`.
  const scope = effectScope()
  const close = vi.fn()
  const page = scope.run(() => useReferral(close)) as ReturnType<typeof useReferral>
  afterUse(() => {
    scope.stop()
    disposePinia(pinia)
    vi.unstubAllGlobals()
  })
  await waitFor('the overview', () => !page.state.loading)

  return {
    backend,
    books,
    page,
    scope,
    session,
    close,
    // Empties the list as it returns it, so each call reports only what has happened since the
    // last one.
    takeEvents: () => events.splice(0),
    /** The sends as they were posted. */
    sentBatches: () => backend.requests.to(SEND).map(request => request.json() as ReferralSendRequest),
    /** Presses the button and waits until that is answered. */
    async send(): Promise<void> {
      page.requestSend()
      // A first send waits for the confirmation. A repeat of a pending send starts at once and
      // opens none, so confirming depends on the state.
      if (page.state.confirmOpen) page.confirmSend()
      await waitFor('the send to end', () => !page.state.sending)
    },
  }
}

// People are posted in batches of 100. The first press posts two, which makes 200 invited people,
// and the answer to the second is lost. The next press posts the same two again and then the last
// 50: five requests, but 250 people.
test('250 people whose invitations were cut off get the same ones again, and nobody gets two', async () => {
  const { backend, books, page, send, sentBatches, close, takeEvents } = await openReferral({ people: 250 })
  // With 250 people not everybody is chosen at the start, so this chooses all of them. With the
  // three people of other tests the same call clears the selection.
  page.toggleAll()
  // Chosen last, so invited last: the order counts.
  const [first] = page.selectableRecipients.value
  if (!first) throw new Error('The roster is empty')
  // The first call takes the person out and the second adds them again. A set keeps the order of
  // insertion, so they move from the first place to the last.
  page.toggleRecipient(first)
  page.toggleRecipient(first)
  takeEvents()

  // The empty plan lets the first request pass, so that the loss hits the second. That one takes
  // effect on the backend before its answer is dropped.
  backend.faults.plan(SEND, {})
  backend.faults.plan(SEND, { drop: 'after-effect' })
  await send()
  expect(page.state).toMatchObject({ sendErrorKey: 'referral.error.send', result: null })
  expect(books.invited).toHaveLength(200)
  // Both calls must be ignored while a batch is pending. Otherwise `toggleAll` would clear the 250
  // chosen people, and the page would close before the send could be repeated.
  page.toggleAll()
  page.closeWorkspace()
  expect([page.selectedCount.value, close.mock.calls.length]).toEqual([250, 0])

  const cutOff = sentBatches()
  await send()
  // The ids of the batches are compared as well as the people, since a repeat under another id
  // would count as a new send.
  expect(sentBatches().slice(2, 4)).toEqual(cutOff)
  expect(sentBatches().at(-1)?.recipient_ids.at(-1)).toBe(first.recipient_id)
  expect(new Set(books.invited.map(({ recipient_id: id }) => id)).size).toBe(250)
  expect(books.invited).toHaveLength(250)
  expect(page.state).toMatchObject({ sendErrorKey: null, pendingBatchId: null, submittedCount: 250 })
  expect(page.settlementForDisplay.value).toMatchObject({ accepted_invites: 250, earned_credits: 25_000 })
  // `confirm_opened` comes once only, because the second press repeats a send that the user has
  // already confirmed.
  expect(takeEvents().slice(0, 6)).toEqual([
    'confirm_opened',
    'send_started',
    expect.stringMatching(/^send_failed retry E/),
    'send_started',
    'send_succeeded',
    'settlement_viewed',
  ])
})

test('the result of a send decides the message, who stays chosen and whether the same send is repeated', async () => {
  const refusal = (action: string, code: string, retryable = false) =>
    json({ status: 1, error: { message: 'No', code, action, retryable } }, 409)
  // Each row holds the answer, the end of the error's key, the people still chosen afterwards, and
  // whether the next send keeps the id of this one.
  const cases = [
    [refusal('retry', 'busy', true), 'send', ['r1'], true],
    [json({ status: 0 }), 'send', ['r1'], true],
    [{ status: 502, body: '<html>' }, 'send', ['r1'], true],
    [refusal('none', 'closed'), 'unavailable', [], false],
    [refusal('reload_overview', 'roster_stale'), 'rosterChanged', ['r0', 'r1', 'r2'], false],
    [refusal('refresh_overview', 'other'), 'unavailable', ['r0', 'r1', 'r2'], false],
  ] as const
  for (const [answer, error, selected, isRepeated] of cases) {
    const { backend, page, send, sentBatches } = await openReferral()
    // A small roster is chosen completely once it has loaded. This call therefore clears it, and
    // the toggle below leaves only r1. A result of r0, r1 and r2 shows that the selection was made
    // afresh.
    page.toggleAll()
    const [, second] = page.selectableRecipients.value
    if (second) page.toggleRecipient(second)
    backend.faults.plan(SEND, { answer })
    await send()
    expect(page.state.sendErrorKey).toBe(`referral.error.${error}`)
    // The message names the row that failed, as all of them run in one test.
    expect([...page.state.selectedIds], error).toEqual(selected)
    expect(page.state.pendingBatchId !== null).toBe(isRepeated)

    // After the refusal `closed` nobody is chosen, and a send needs at least one person.
    if (page.selectedCount.value === 0 && second) page.toggleRecipient(second)
    await send()
    const [before, after] = sentBatches()
    expect(after?.client_batch_id === before?.client_batch_id).toBe(isRepeated)
    expect(page.state.result?.state).toBe('accepted')
  }
})

test('the state of pending invitations is requested again without asking the user, also after a change of language', async () => {
  // The language is shared by the whole file and would stay German for the tests that follow.
  afterUse(() => {
    i18n.global.locale.value = 'en-US'
  })
  const { backend, books, page, send, sentBatches, takeEvents } = await openReferral()
  const { quota, settlement } = books
  // An answer with status 0 is not yet a result while its state is `processing`: the page shows a
  // message and keeps the batch for a repeat.
  const processing = { state: 'processing', accepted_count: 0, reward: null, deliveries: [] }
  const answer = json({
    status: 0,
    api_version: 1,
    request_id: 'a',
    batch_id: 'b',
    quota,
    settlement,
    ...processing,
  })
  backend.faults.plan(SEND, { answer })
  await send()
  expect(page.state).toMatchObject({ sendErrorKey: 'referral.error.processing', result: null })
  takeEvents()
  i18n.global.locale.value = 'de-DE'
  await nextTick()
  // A pending batch keeps the change of language from loading the overview, so there is normally
  // nothing to wait for here.
  await waitFor('the language', () => !page.state.loading)
  page.requestSend()
  expect(page.state.confirmOpen).toBe(false)
  await waitFor('the repeat to end', () => !page.state.sending)
  const [before, after] = sentBatches()
  // The whole request is equal, with its id and its people, although the language has changed in
  // between.
  expect(after).toEqual(before)
  expect(takeEvents().slice(0, 2)).toEqual(['send_started', 'send_succeeded'])
})

test('after a send the user can continue as soon as the remaining people have loaded', async () => {
  const { backend, page, send } = await openReferral({ people: 3 })
  const [first] = page.selectableRecipients.value
  // Clears the three people chosen at the start, so that only r0 is invited and two remain.
  page.toggleAll()
  if (first) page.toggleRecipient(first)
  const known = Promise.withResolvers<void>()
  // The overview for opening the page has already been answered, so this holds the one that is
  // loaded after the send.
  backend.faults.plan(OVERVIEW, { heldUntil: known.promise })
  await send()
  expect([page.settlementExpanded.value, page.remainingInvitableCount.value]).toEqual([true, 2])
  // Ignored, because the new overview is still missing. The result must stay until there are
  // people to go on with.
  page.continueInviting()
  expect(page.state.result).not.toBeNull()

  known.resolve()
  await waitFor('the rest', () => page.state.settlementReadyForMore)
  expect(page.state.result?.accepted_count).toBe(1)
  page.continueInviting()
  expect(page.settlementResident.value).toBe(true)
  expect(page.selectableRecipients.value.map(({ recipient_id: id }) => id)).toEqual(['r1', 'r2'])
})

test('an older page of the history is dropped when a send has changed the list, so nobody appears twice', async () => {
  const { backend, page, send, takeEvents } = await openReferral({ invited: 20 })
  const ids = () => page.history.people.map(({ recipient_id: id }) => id)
  // These eight came with the overview: no request for the history has been made yet.
  expect(ids()).toHaveLength(8)
  const sent = Promise.withResolvers<void>()
  backend.faults.plan(HISTORY, { heldUntil: sent.promise })
  const late = page.loadOlderInvitations()
  await waitFor('the question', () => backend.requests.to(HISTORY).length === 1)
  // Invites three more people while the older page is on its way. That page continues the list
  // from before the send, so adding it now could repeat people.
  await send()
  const newest = ids()
  takeEvents()
  sent.resolve()
  await late
  expect([ids(), page.history.isLoading]).toEqual([newest, false])
  expect(takeEvents()).not.toContain('history_page_succeeded')

  backend.faults.plan(HISTORY, { answer: json({}, 500) })
  await page.loadOlderInvitations()
  expect([ids(), page.history.hasFailed]).toEqual([newest, true])
  // The failed request has kept the cursor, so loading goes on from the same place. The 20 earlier
  // and 3 new invitations make 23.
  while (page.history.nextCursor) await page.loadOlderInvitations()
  expect(new Set(ids()).size).toBe(23)
  expect(ids()).toHaveLength(23)
})

test('a change of language reloads the invitation, but keeps the result of a send on the screen', async () => {
  afterUse(() => {
    i18n.global.locale.value = 'en-US'
  })
  const { backend, page, send } = await openReferral()
  const asked = () => backend.requests.to(OVERVIEW).length
  i18n.global.locale.value = 'de-DE'
  // `loading` is still false until the watcher has run, so the number of requests is awaited too.
  await waitFor('the second overview', () => asked() === 2 && !page.state.loading)
  await send()
  i18n.global.locale.value = 'fr-FR'
  // Gives the watcher its turn. It finds a result on the screen and starts no load.
  await nextTick()
  expect([page.state.loading, page.state.result?.accepted_count]).toEqual([false, 3])
})

test('answers that arrive after the session or the page has ended change nothing', async () => {
  const { backend, page, send, session, scope, takeEvents } = await openReferral()
  const adopt = vi.spyOn(useAugustCampaignStore(), 'adoptReferralSettlement')
  const signedOut = Promise.withResolvers<void>()
  backend.faults.plan(SEND, { heldUntil: signedOut.promise })
  const sending = send()
  // The request must have reached the backend before the session changes, or the test would not
  // cover a late answer.
  await waitFor('the invitations', () => backend.requests.to(SEND).length === 1)
  takeEvents()
  session.id = 'next'
  scope.stop()
  signedOut.resolve()
  await sending
  expect(page.state.result).toBeNull()
  expect(adopt).not.toHaveBeenCalled()
  // The end of the send is still recorded, as a failure, although the page takes over nothing from
  // the answer.
  expect(takeEvents()).toEqual([expect.stringContaining('send_failed')])
  expect(backend.requests.to(OVERVIEW)).toHaveLength(1)
})
