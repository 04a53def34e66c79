/*
 * Checks the co-hosting store against a local backend: loading the cards, choosing a schedule,
 * leaving, sharing, answering invitations and marking cards as seen. Each test starts with two
 * joined links that are already loaded. Planned faults hold back or drop answers, so the tests can
 * fix the order of events and tell a request that had no effect from one whose answer was lost.
 * Cards are looked up again after each step, because the store's list changes.
 */
import { expect, test } from 'vitest'
import { cohostAccess } from '#local-backend/calendar/scheduling/cohost-access.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { openBookingLinks } from '#tests/support/store/open-booking-links.ts'
import type { CohostingCard } from './cohosting-cards.ts'
import { useCohosting } from './use-cohosting.ts'

const API = '/api/ai-calendar/scheduling'
const LIST: Endpoint = `GET ${API}/cohosting`
const INVITATIONS: Endpoint = `GET ${API}/host-invites`
const ANSWER: Endpoint = `POST ${API}/host-invites/{id}/respond`
const SCHEDULE: Endpoint = `PUT ${API}/event-types/{id}/hosts/{host}/schedule`
const ERRORS = 'calendar.scheduling.cohosting.errors'
const PRIYA = { name: 'Priya Raman', address: 'priya@guest.example' }
const PRIYA_ID = 'priya-raman'

/** The user is a co-host of the links "Tea" and "Talk" of Priya, who belongs to another organisation. */
const openCohosting = async () => {
  // Both invitations are accepted before the first load, so the cards start as joined and not as
  // invited.
  const world = await openBookingLinks()
  const { scheduling } = world
  for (const name of ['Tea', 'Talk'])
    scheduling.takeOwnStep(scheduling.inviteUser({ owner: PRIYA, name }), 'accept')
  const rejections: string[] = []
  // Records each time the store reports a rejected schedule, so that a test can tell this from an
  // ordinary row error.
  const cohosting = world.setUp(() =>
    useCohosting({ onScheduleRejected: () => void rejections.push('schedule') }),
  )
  await cohosting.load()
  return {
    ...world,
    cohosting,
    rejections,
    // Reads the current list at each call. A card kept in a variable shows the membership as it
    // was then, which some tests use on purpose.
    card(eventTypeId: string): CohostingCard {
      const card = cohosting.cards.find(({ item }) => item.eventTypeId === eventTypeId)
      if (!card) throw new Error(`There is no card for ${eventTypeId}`)
      return card
    },
    /** Holds back the answer until the returned function is called. */
    hold(endpoint: Endpoint, fault = {}): () => void {
      // The fault must be planned before the request is sent. Additional fields, such as `drop`,
      // apply to the same request.
      const { promise, resolve } = Promise.withResolvers<void>()
      world.backend.faults.plan(endpoint, { heldUntil: promise, ...fault })
      return resolve
    },
  }
}

test('a list that arrives while a schedule is being saved keeps the choice, and a refused choice is undone', async () => {
  const { cohosting, card, hold, api, backend, rejections } = await openCohosting()
  const { id } = await api.createSchedulingSchedule({ name: 'Summer', busyAccountIds: [] })
  const release = hold(SCHEDULE)
  const choosing = cohosting.setSchedule(card('tea'), id, { isNew: false })
  await backend.requests.waitFor(SCHEDULE)
  // The server has not stored the choice yet, so this list still carries the old schedule. The
  // card must show the new one all the same.
  await cohosting.load()
  expect([card('tea').scheduleId, card('talk').scheduleId]).toEqual([id, null])
  // While the choice for "tea" is being saved, a choice for another card is turned down.
  expect(await cohosting.setSchedule(card('talk'), id, { isNew: false })).toBe(false)
  release()
  expect(await choosing).toBe(true)
  // The schedule includes no calendar, which only the server's next list says.
  await expect.poll(() => card('tea').state).toBe('scheduleNoCalendar')

  expect(await cohosting.setSchedule(card('tea'), id, { isNew: false })).toBe(true)
  // Choosing the schedule that the card already has succeeds without a request, and the attempt
  // during the save sent none either, so the count stays at 1.
  expect(backend.requests.to(SCHEDULE)).toHaveLength(1)
  // The schedule is deleted behind the store's back, so the next choice reaches the server and is
  // refused there. The card returns to the default schedule, and the callback runs once.
  await api.deleteSchedulingSchedule(id)
  expect(await cohosting.setSchedule(card('talk'), id, { isNew: false })).toBe(false)
  expect([card('talk').scheduleId, rejections]).toEqual([null, ['schedule']])
  expect(cohosting.rowErrors).toEqual({ talk: 'calendar.scheduling.hostErrors.scheduling_not_found' })
})

test('a choice that was saved although its answer was lost shows no failure', async () => {
  const { cohosting, card, api, backend } = await openCohosting()
  const { id } = await api.createSchedulingSchedule({ name: 'Summer' })
  // The server stores the choice, but its answers are dropped, so the call itself can only report
  // false.
  backend.faults.plan(SCHEDULE, { drop: 'after-effect' }, 2)
  expect(await cohosting.setSchedule(card('tea'), id, { isNew: false })).toBe(false)
  // Once the card shows the stored schedule, the error would contradict it and must be gone.
  await expect.poll(() => card('tea').scheduleId).toBe(id)
  expect(cohosting.rowErrors).toEqual({})
})

test('a request from before a sign-out changes nothing afterwards', async () => {
  const { cohosting, card, hold, backend, signOut } = await openCohosting()
  // Both requests are held open across the sign-out: the save will then fail, and the list will
  // arrive with the earlier user's links.
  const release = [hold(SCHEDULE, { drop: 'before-effect' }), hold(LIST)]
  backend.faults.plan(SCHEDULE, { drop: 'before-effect' })
  const running = [cohosting.setSchedule(card('tea'), 'gone', { isNew: false }), cohosting.load()]
  await backend.requests.waitFor(SCHEDULE)
  // The setup has already asked for the list once, so the request to wait for is the second.
  await backend.requests.waitFor(LIST, 2)
  signOut()
  for (const end of release) end()
  // The calls still settle for their callers; what must not happen is a change to the cleared
  // state.
  expect(await Promise.all(running)).toEqual([false, undefined])
  expect(cohosting).toMatchObject({ items: [], loaded: false, loading: false, busyId: null, rowErrors: {} })
})

test('leaving and sharing report the right result, even if somebody else was faster', async () => {
  const { cohosting, card, scheduling, usageEvents } = await openCohosting()
  expect(cohosting.groups).toMatchObject([{ sharing: true, canStop: true, sameOrg: false }])
  // Sharing is stopped for the owner as a whole, not for one link, so the call takes the owner's
  // id.
  expect(await cohosting.stopSharing(PRIYA_ID)).toEqual({ ok: true })
  expect(card('tea').state).toBe('needsConsent')
  expect(await cohosting.reshare(PRIYA_ID)).toEqual({ ok: true, shared: true })
  expect(card('tea').state).toBe('checking')

  // Both cards are kept from before the new invitation, so "talk" below describes a membership
  // that has since been replaced.
  const [tea, talk] = [card('tea'), card('talk')]
  scheduling.inviteUser({ owner: PRIYA, name: 'Talk' })
  // Leaving with the outdated card must not decline the new invitation. It reports the change, and
  // the card then shows the invitation.
  expect(await cohosting.leave(talk)).toEqual({ ok: false, errorKey: `${ERRORS}.linkChanged` })
  expect(card('talk').state).toBe('invited')

  expect(await cohosting.leave(tea)).toEqual({ ok: true })
  // Leaving a link that is already left counts as success, and the usage event tells the two apart
  // by `changed`.
  expect(await cohosting.leave(tea)).toEqual({ ok: true })
  expect(cohosting.cards).toHaveLength(1)
  const relationship = 'external'
  expect(usageEvents.filter(([name]) => name === 'calendar_cohost_left_succeeded')).toEqual([
    ['calendar_cohost_left_succeeded', { relationship, changed: true }],
    ['calendar_cohost_left_succeeded', { relationship, changed: false }],
  ])
  // Nobody who could see the user's calendar is left.
  expect(await cohosting.reshare(PRIYA_ID)).toEqual({ ok: true, shared: false })
  // Stopping is a success too when nothing is shared any more.
  expect(await cohosting.stopSharing(PRIYA_ID)).toEqual({ ok: true })
})

test('a link that the user has left disappears even if the list cannot be read afterwards', async () => {
  const { cohosting, card, backend } = await openCohosting()
  // Leaving works on the server, and what fails is reading the list afterwards. The card must
  // therefore disappear without the server's help.
  backend.faults.plan(LIST, { drop: 'before-effect' }, 2)
  expect(await cohosting.leave(card('tea'))).toEqual({ ok: true })
  expect(cohosting.cards.map(({ item }) => item.eventTypeId)).toEqual(['talk'])
})

test('an open invitation can be answered on its card', async () => {
  const { cohosting, card, scheduling, backend } = await openCohosting()
  // With no card in the invited state, the store does not ask for the older invitations at all.
  expect(backend.requests.to(INVITATIONS)).toHaveLength(0)
  for (const name of ['Walk', 'Late', 'Lunch']) scheduling.inviteUser({ owner: PRIYA, name })
  await cohosting.load()
  // Expires after the load, so the card still offers an invitation that the server no longer
  // accepts.
  scheduling.takeOwnStep('late', 'expire')
  expect(await cohosting.respondLegacy(card('late'), 'accepted')).toBe(false)
  expect(cohosting.rowErrors).toEqual({ late: `${ERRORS}.saveFailed` })
  expect(await cohosting.respondLegacy(card('walk'), 'accepted')).toBe(true)
  // The accepted card has moved on from invited, so it no longer carries an invitation to answer.
  expect(card('walk')).toMatchObject({ state: 'checking', legacyInvite: null })

  // First the answer is lost, and then the network.
  backend.faults.plan(ANSWER, { drop: 'after-effect' })
  // With the list unreadable as well, the store cannot learn that the answer for "lunch" was
  // accepted, and the error has to stay for now.
  backend.faults.plan(LIST, { drop: 'before-effect' }, 2)
  await cohosting.respondLegacy(card('lunch'), 'accepted')
  expect(Object.keys(cohosting.rowErrors)).toEqual(['late', 'lunch'])
  await cohosting.load()
  expect(card('lunch').state).toBe('checking')
  // The new list shows "lunch" as joined, which settles its error. "late" was never accepted, so
  // its error remains.
  expect(Object.keys(cohosting.rowErrors)).toEqual(['late'])

  backend.faults.plan(INVITATIONS, { drop: 'before-effect' }, 2)
  await cohosting.load()
  expect(cohosting).toMatchObject({ legacyInvites: [], loadErrorKey: '' })
  // Losing the invitations is not a load failure: the cards for tea, talk, walk, late and lunch
  // are all still there.
  expect(cohosting.cards).toHaveLength(5)
})

test('an account without co-hosts differs from a list that cannot be read', async () => {
  const { cohosting, backend } = await openCohosting()
  backend.faults.plan(LIST, { drop: 'before-effect' }, 2)
  await cohosting.load()
  const loadFailed = 'calendar.scheduling.cohosting.loadFailed'
  // A list that cannot be read gives an error to show, but does not mean that the account lacks
  // co-hosts.
  expect(cohosting).toMatchObject({ disabled: false, loadErrorKey: loadFailed, loading: false })
  backend.store.of(cohostAccess).isEnabled = false
  await cohosting.load()
  expect(cohosting).toMatchObject({ disabled: true, loadErrorKey: '', loading: false })
  // The two cards from the first load survive both the failure and the switch to disabled.
  expect(cohosting.cards).toHaveLength(2)
})

test('a card is marked as new until the user has seen it, also in the next window', async () => {
  const { cohosting, card, scheduling, setUp } = await openCohosting()
  expect([cohosting.badge, card('tea').isNew]).toEqual([2, true])
  cohosting.setViewing(true)
  // Looking at the cards clears the badge at once, but the marks stay so that the user can see
  // what is new.
  expect([cohosting.badge, card('tea').isNew]).toEqual([0, true])
  scheduling.takeOwnStep(scheduling.inviteUser({ owner: PRIYA, name: 'Walk' }), 'accept')
  await cohosting.load()
  // A card that arrives while the user is looking is marked without raising the badge.
  expect([cohosting.badge, card('walk').isNew]).toEqual([0, true])
  cohosting.setViewing(false)
  // Closing and opening the view again is what removes the mark.
  cohosting.setViewing(true)
  expect(card('walk').isNew).toBe(false)

  // A second setup plays the next window, which has to learn from storage what was seen.
  const openNext = async () => {
    const next = setUp(() => useCohosting())
    await next.load()
    return next.badge
  }
  expect(await openNext()).toBe(0)
  localStorage.setItem('vedovud.calendar.cohostingSeen', '[no JSON')
  // Unreadable storage counts as nothing seen, so tea, talk and walk are all new again and loading
  // does not fail.
  expect(await openNext()).toBe(3)
})
