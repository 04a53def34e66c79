/*
 * Runs the campaign store against a faked bridge and a storage in memory, and checks what it
 * shows, stores and reports. The handlers look up their answer in a mutable backend at each call,
 * so a test swaps an answer and calls refresh to see its effect. Each start makes a new Pinia,
 * which acts as a restarted window, while storage and recorded events last for the whole test.
 * Where timing matters, a test holds an answer back, waits until the store has asked for it,
 * changes something and then releases it.
 */
import { createPinia, disposePinia, type Pinia, setActivePinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { useWorkspaceNavigation } from '#renderer/core/shell-requests.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { AugustPromotionStatus } from '#shared/types/promotion.ts'
import type { ReferralOverview } from '#shared/types/referral.ts'
import type { PublicSession } from '#shared/types/session.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { exampleOverview, exampleStatus } from '#tests/support/example-campaign.ts'
import { createMemoryStorage } from '#tests/support/memory-storage.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { useAugustCampaignStore } from './campaign-store.ts'

/**
 * This is an answer of the backend, so for the store the call itself has worked. With retryable
 * false the matter is settled and there is nothing for this user; with true, what was known before
 * stays.
 */
const refusal = (retryable: boolean, code = 'refused'): IpcResult<never> => ({
  success: false,
  error: { message: code, code, status: 503, retryable },
})
const given = <Data>(data: Data): IpcResult<Data> => ({ success: true, data })

/**
 * Written out instead of built with storageKey, so that a changed key format, which would lose
 * what devices have already stored, fails these tests.
 */
const snapshotKey = (dorovId: string) => `vedovud.promo.snapshot:${dorovId}`

const openCampaign = () => {
  const backend: {
    userId: string | null
    status: () => IpcResult<AugustPromotionStatus> | Promise<IpcResult<AugustPromotionStatus>>
    overview: () => IpcResult<ReferralOverview> | Promise<IpcResult<ReferralOverview>>
    opensMembership: boolean
  } = {
    userId: 'ada',
    status: () => given(exampleStatus()),
    // A final refusal stands for a user without invitations, so by default the variant comes from
    // the benefit alone.
    overview: () => refusal(false),
    opensMembership: true,
  }
  const events: Readonly<{ name: string; properties: Record<string, unknown> }>[] = []
  const { push } = openPageBridge({
    auth: {
      getSession: () => (backend.userId === null ? null : ({ dorovId: backend.userId } as PublicSession)),
    },
    userCenter: { getInfo: () => null, openMembership: () => backend.opensMembership },
    promotion: { getVedovudAugustStatus: () => backend.status() },
    referral: { getOverview: () => backend.overview() },
    tracking: {
      event(name, properties) {
        events.push({ name, properties })
        return given(true)
      },
    },
  })
  // Created once for each test and not in start, because snapshots and opening markers have to
  // survive a restart.
  vi.stubGlobal('localStorage', createMemoryStorage())
  const pinias: Pinia[] = []
  /** Starts a new window with what the device has kept. */
  const start = () => {
    // The store lives in its Pinia, so a new one gives a store with empty state. The earlier
    // Pinias stay alive until the test ends.
    const pinia = createPinia()
    pinias.push(pinia)
    setActivePinia(pinia)
    return useAugustCampaignStore()
  }
  afterUse(() => {
    // Disposing stops the stores' effects, such as the watch on the network state, before the
    // storage stub is taken away.
    pinias.forEach(disposePinia)
    vi.unstubAllGlobals()
  })
  return {
    backend,
    start,
    // Only sends the event. The backend's userId stays, so the next refresh finds the same user
    // signed in again.
    signOut: () => push('auth', 'onLoggedOut', { reason: 'user_initiated' }),
    eventsOf: (name: string) =>
      events.filter(event => event.name === `promotion_august_${name}`).map(({ properties }) => properties),
  }
}

test('the dialog opens by itself once, at the cap and for a new inviter, also after restarts and sign-ins', async () => {
  const { backend, start, signOut } = openCampaign()
  const free = exampleStatus()
  const capped = exampleStatus({ usage_state: 'cap_reached' })
  // The rows build on each other, because the markers of earlier openings stay stored. The cap
  // opens the dialog once more, but going back below it does not. A new contract revision starts
  // afresh: revision 2 opens for the inviter at the cap, and in the last row that opening also
  // counts for the same user without invitations.
  const steps: [AugustPromotionStatus, ReferralOverview | null, opened: string][] = [
    [exampleStatus({ entitlement: 'none' }), null, ''],
    [free, null, 'auto'],
    [free, null, ''],
    [capped, null, 'auto_capped'],
    [free, null, ''],
    [free, exampleOverview(), 'auto_inviter'],
    [capped, exampleOverview(), ''],
    [exampleStatus({ contract_revision: 2, usage_state: 'cap_reached' }), exampleOverview(), 'auto_inviter'],
    [exampleStatus({ contract_revision: 2, usage_state: 'cap_reached' }), null, ''],
  ]
  for (const [index, [status, overview, opened]] of steps.entries()) {
    backend.status = () => given(status)
    backend.overview = () => (overview ? given(overview) : refusal(false))
    // Each row runs in two windows. A row with 'auto' expects that source in the first and an
    // empty one in the second, where the answers are the same but the opening has been used.
    for (const expected of [opened, '']) {
      const store = start()
      await store.refresh()
      expect([store.modalOpen, store.modalSource], `step ${index}`).toEqual([expected !== '', expected])
      // Signing out also removes the snapshot, so in the next window only the stored marker can
      // keep the dialog closed.
      signOut()
      expect(store.modalOpen).toBe(false)
    }
  }
})

test('the dialog does not open while the terms cannot be read, because it would open again once they are known', async () => {
  const { backend, start } = openCampaign()
  backend.overview = () => given(exampleOverview())
  // The overview alone already yields a variant, but a retryable refusal leaves the benefit
  // unsettled, and refresh then skips the opening without using it up.
  backend.status = () => refusal(true)
  const store = start()
  await store.refresh()
  expect([store.variant, store.modalOpen]).toEqual(['inviter', false])
  // A final refusal settles the benefit although there is still no status, so the opening that was
  // held back happens now.
  backend.status = () => refusal(false)
  await store.refresh()
  expect(store.modalOpen).toBe(true)
})

test('the stored snapshot shows before the first answer, unless it has expired, is another user’s or is invalid', async () => {
  const { backend, start } = openCampaign()
  // The end lies far ahead because it is compared with the real clock.
  const known = { campaignId: 'august', variant: 'inviter', endsAt: '2126-09-01T00:00:00Z' }
  const stored: [text: string, shown: object | null, stays: boolean][] = [
    [
      JSON.stringify({ ...known, invitableRemaining: 0, acceptedInvites: 3, capReached: 'yes' }),
      { ...known, acceptedInvites: 3 },
      true,
    ],
    [JSON.stringify({ ...known, endsAt: '2020-09-01T00:00:00Z' }), null, false],
    [JSON.stringify({ ...known, endsAt: 'soon' }), null, false],
    [JSON.stringify({ ...known, variant: 'guest' }), null, false],
    [JSON.stringify({ ...known, campaignId: undefined }), null, false],
    ['null', null, false],
    ['{"campaignId":', null, true],
  ]
  // In the first row the two unusable fields are dropped one by one and the rest is shown. A text
  // that parses but is no valid snapshot is removed, whereas the cut-off JSON of the last row is
  // ignored and left in place.
  for (const [text, shown, stays] of stored) {
    localStorage.setItem(snapshotKey('ada'), text)
    // This one is valid in every round, so a store that read the wrong user's key would show it
    // where null is expected.
    localStorage.setItem(snapshotKey('bo'), JSON.stringify(known))
    const held = Promise.withResolvers<IpcResult<AugustPromotionStatus>>()
    const asked = Promise.withResolvers<void>()
    backend.status = () => {
      asked.resolve()
      return held.promise
    }
    const store = start()
    const refreshing = store.refresh()
    // The store restores the snapshot before it asks the backend. Once the status has been
    // requested, the state is therefore exactly what shows before the first answer.
    await asked.promise
    expect([store.snapshot, store.entryVisible, store.entryResolved], text).toEqual([
      shown,
      shown !== null,
      shown !== null,
    ])
    expect(localStorage.getItem(snapshotKey('ada')) !== null).toBe(stays)
    // Even an answer that brings nothing ends the waiting: from here on it is known whether the
    // entry is shown.
    held.resolve(refusal(true))
    await refreshing
    expect(store.entryResolved).toBe(true)
  }
})

test('each part of the snapshot is changed or ended only by the kind of answer that it came from', async () => {
  const { backend, start } = openCampaign()
  const kept = () => JSON.parse(localStorage.getItem(snapshotKey('ada')) ?? 'null')
  const store = start()
  const answer = async (
    status: ReturnType<typeof backend.status>,
    overview: ReturnType<typeof backend.overview>,
  ) => {
    backend.status = () => status
    backend.overview = () => overview
    await store.refresh()
    return kept()
  }
  // The four answers in turn: the status sets the cap; a failed status keeps the cap while the
  // overview sets the inviter's fields; a status without benefit clears the cap while the failed
  // overview keeps the variant; at last both say that there is nothing, and the snapshot goes.
  const capped = given(exampleStatus({ usage_state: 'cap_reached' }))
  const none = given(exampleStatus({ entitlement: 'none' }))
  expect(await answer(capped, refusal(false))).toMatchObject({ variant: 'free', capReached: true })
  expect(await answer(refusal(true), given(exampleOverview()))).toMatchObject({
    variant: 'inviter',
    capReached: true,
    acceptedInvites: 2,
    invitableRemaining: 5,
  })
  expect(await answer(none, refusal(true))).toMatchObject({ variant: 'inviter', capReached: false })
  expect(await answer(none, refusal(false))).toBeNull()
  expect(store.entryVisible).toBe(false)
})

test('no data of a user is shown or stored once another user has signed in', async () => {
  const { backend, start, signOut } = openCampaign()
  const store = start()
  // In the first round the sign-out is announced. In the second the store has to notice by itself,
  // by reading the user's id again after the answers and finding 'bo' instead of 'ada'.
  for (const isTold of [true, false]) {
    const held = Promise.withResolvers<IpcResult<AugustPromotionStatus>>()
    const asked = Promise.withResolvers<void>()
    backend.userId = 'ada'
    backend.status = () => {
      asked.resolve()
      return held.promise
    }
    const late = store.refresh()
    await asked.promise
    backend.userId = 'bo'
    if (isTold) signOut()
    held.resolve(given(exampleStatus()))
    await late
    expect([store.status, store.variant, store.modalOpen]).toEqual([null, null, false])
    // The late answer belongs to ada, so it must not be stored under bo's key either.
    for (const dorovId of ['ada', 'bo']) expect(localStorage.getItem(snapshotKey(dorovId))).toBeNull()
  }

  backend.status = () => given(exampleStatus())
  await store.refresh()
  expect(localStorage.getItem(snapshotKey('bo'))).not.toBeNull()
  // The change is not announced here, so it is the refresh that finds another id and removes bo's
  // snapshot.
  backend.userId = 'ada'
  await store.refresh()
  expect(localStorage.getItem(snapshotKey('bo'))).toBeNull()
  expect(store.accountDorovId).toBe('ada')
  signOut()
  expect(localStorage.getItem(snapshotKey('ada'))).toBeNull()
})

test('an overview from before an accepted batch of invitations never reverts its numbers', async () => {
  const { backend, start } = openCampaign()
  backend.overview = () => given(exampleOverview())
  const store = start()
  await store.refresh()

  const held = Promise.withResolvers<IpcResult<ReferralOverview>>()
  const asked = Promise.withResolvers<void>()
  let requests = 0
  backend.overview = () => {
    requests++
    asked.resolve()
    return held.promise
  }
  const refreshing = store.refresh()
  await asked.promise
  // The second call comes while the first is still waiting, so it has to join that run. This is
  // why a single request is expected below.
  const late = [refreshing, store.refresh()]
  // By now the second refresh would have asked too.
  await new Promise(resolve => setImmediate(resolve))
  const { settlement, quota } = exampleOverview({ accepted: 4, remaining: 6 })
  // Adopting makes the running refresh outdated. Its answer, with 2 accepted invitations, arrives
  // afterwards and must not replace the 4.
  store.adoptReferralSettlement(settlement, quota)
  held.resolve(given(exampleOverview()))
  await Promise.all(late)
  expect(requests).toBe(1)
  expect(store.referralOverview).toMatchObject({ settlement, quota })
  // The dropped refresh returns before it would end the loading, so adopting has to do that. The
  // list of people is out of date until the next overview, and what depends on it is null rather
  // than wrong.
  expect([store.loading, store.inviterRosterCount, store.invitationProgress]).toEqual([false, null, null])
  expect(JSON.parse(localStorage.getItem(snapshotKey('ada')) ?? '')).toMatchObject({ acceptedInvites: 4 })

  backend.overview = () => given(exampleOverview({ accepted: 4, people: 3 }))
  await store.refresh()
  expect(store.invitationProgress).toEqual({ accepted: 4, invitableRemaining: 3 })
})

test('a status that could not be read is reported with its code, and being offline is not', async () => {
  const { backend, start, eventsOf } = openCampaign()
  const store = start()
  // The last case has no answer at all, because the call itself fails. The store then reports
  // status 0, 'ipc_rejected' and retryable true.
  const cases: [typeof backend.status, object[]][] = [
    [() => refusal(true, 'EOFFLINE'), []],
    [() => refusal(false, 'not_for_you'), [{ status: 503, code: 'not_for_you', retryable: false }]],
    [() => Promise.reject(new Error('No handler')), [{ status: 0, code: 'ipc_rejected', retryable: true }]],
  ]
  for (const [status, expected] of cases) {
    // Events add up over the cases, so only those after this count are compared. An empty expected
    // list demands that there are none.
    const before = eventsOf('status_failed').length
    backend.status = status
    await store.refresh()
    expect(eventsOf('status_failed').slice(before)).toMatchObject(expected)
  }
})

test('the buttons open the invitations or the plans, and report when nothing has opened', async () => {
  const { backend, start, signOut, eventsOf } = openCampaign()
  const { request } = useWorkspaceNavigation()
  const show = async (entitlement: string, overview: ReferralOverview | null) => {
    // Removes the snapshot of the variant before, which would otherwise be restored in the new
    // window.
    signOut()
    backend.status = () => given(exampleStatus({ entitlement }))
    backend.overview = () => (overview ? given(overview) : refusal(false))
    const store = start()
    await store.refresh()
    // Opened by hand, since the automatic opening depends on what earlier windows have used up.
    store.openModal('nav_rail')
    return store
  }

  const free = await show('free', null)
  // When the plans do not open, the action returns false and the dialog stays, so the user can try
  // again.
  backend.opensMembership = false
  expect([await free.runPrimaryAction(), free.modalOpen]).toEqual([false, true])
  backend.opensMembership = true
  expect([await free.runPrimaryAction(), free.modalOpen]).toEqual([true, false])

  const paid = await show('paid', null)
  // A paid user without invitations has nowhere to be sent: the dialog's button just closes it,
  // and the banner's button opens it.
  expect([await paid.runPrimaryAction(), paid.modalOpen]).toEqual([true, false])
  expect([await paid.runBannerAction(), paid.modalOpen, paid.modalSource]).toEqual([true, true, 'banner'])
  expect(request.value).toBeUndefined()

  const combined = await show('paid', exampleOverview())
  expect([await combined.runPrimaryAction(), combined.modalOpen]).toEqual([true, false])
  expect(request.value).toEqual({ workspace: 'referral' })
  expect(await combined.runBannerAction()).toBe(true)

  // The failed click counts too, hence 'free modal' twice. The paid banner is missing because it
  // only opened the dialog, and the banner of a combined user reports as 'inviter'.
  expect(eventsOf('primary_clicked').map(({ variant, source }) => `${variant} ${source}`)).toEqual([
    'free modal',
    'free modal',
    'paid modal',
    'combined modal',
    'inviter banner',
  ])
  expect(eventsOf('modal_dismissed')).toEqual([])
  combined.openModal('nav_rail')
  combined.closeModal()
  expect(eventsOf('modal_dismissed')).toHaveLength(1)
})

test('a user without invitations left is not asked to invite people', async () => {
  const { backend, start } = openCampaign()
  const store = start()
  // The user has no benefit of their own.
  backend.status = () => refusal(false)
  // The first 0 must not use up the opening, or the dialog could not open at 1. The second 0 hides
  // the banner again.
  for (const remaining of [0, 1, 0]) {
    backend.overview = () => given(exampleOverview({ remaining }))
    await store.refresh()
    expect([store.variant, store.bannerVisible, store.modalOpen]).toEqual([
      'inviter',
      remaining > 0,
      remaining > 0,
    ])
    // Without this, the dialog that opened at 1 could still be open when the last round expects it
    // closed.
    store.closeModal()
  }
  // The same holds before the first answer after a start.
  backend.status = () => refusal(true)
  // With both answers failing for now, the restarted store has only the snapshot, which must
  // therefore say that no invitations are left.
  backend.overview = () => refusal(true)
  const restarted = start()
  await restarted.refresh()
  expect([restarted.variant, restarted.bannerVisible]).toEqual(['inviter', false])
})

test('a dismissed banner stays away until another campaign runs', async () => {
  const { backend, start } = openCampaign()
  const store = start()
  await store.refresh()
  store.dismissBanner()
  expect([store.bannerVisible, store.entryVisible]).toEqual([false, true])
  const restarted = start()
  await restarted.refresh()
  expect(restarted.bannerVisible).toBe(false)
  // A campaign is told apart by its end, so a new end brings the banner back although the user has
  // dismissed the earlier one.
  backend.status = () => given(exampleStatus({ ends_at: '2127-09-01T00:00:00Z' }))
  await restarted.refresh()
  expect(restarted.bannerVisible).toBe(true)
})
