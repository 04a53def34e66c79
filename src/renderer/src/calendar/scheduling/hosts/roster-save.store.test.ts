/*
 * Saves host drafts through useCohostRoster against a local backend, then compares the requests
 * sent, the draft that is left and the error keys. Most tests start from the same edited link and
 * plan a fault before they commit, so that one chosen request is refused, dropped or held. The
 * hosts are read again after the writes, and what remains in the draft depends on that answer, not
 * on the replies to the single requests. The last test uses a link of its own, for sending
 * invitations again and copying their links.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { cohostAccess } from '#local-backend/calendar/scheduling/cohost-access.ts'
import type { Fault } from '#local-backend/http/faults.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { openBookingLinks } from '#tests/support/store/open-booking-links.ts'
import { buildHostRows } from './cohost-roster.ts'
import {
  addDraftHost,
  emptyRosterDraft,
  type RosterDraft,
  removeDraftHost,
  setDraftCheck,
} from './roster-draft.ts'
import { useCohostRoster } from './use-cohost-roster.ts'

const LINK = '/api/ai-calendar/scheduling/event-types/{id}'
const ADD: Endpoint = `POST ${LINK}/hosts`
const CHECK: Endpoint = `PUT ${LINK}/hosts/{host}`
const REMOVE: Endpoint = `DELETE ${LINK}/hosts/{host}`
const READ: Endpoint = `GET ${LINK}`
const ERRORS = 'calendar.scheduling.cohost.errors'

/**
 * Elif and Daniel are hosts. The draft invites Ada, stops checking Elif's calendar and removes Daniel, in this order.
 */
const openEditedLink = async () => {
  const world = await openBookingLinks()
  const { id } = await world.createLink({ assignmentMode: 'collective' })
  const [elif, daniel] = ['Elif', 'Daniel'].map(
    name => world.scheduling.addHost(id, world.addColleague(name)).host_key,
  ) as [string, string]
  const roster = world.setUp(() => useCohostRoster())
  const readHosts = async () => (await world.api.getSchedulingEventType(id)).hosts ?? []

  const hosts = await readHosts()
  // removeDraftHost takes a row and not a key, so Daniel's row is built from the server's hosts
  // with an empty draft.
  const danielRow = buildHostRows(hosts, emptyRosterDraft).find(({ key }) => key === daniel)
  if (!danielRow) throw new Error('Daniel has no row')
  roster.draft = removeDraftHost(
    setDraftCheck(addDraftHost(emptyRosterDraft, hosts, ' Ada@Guest.example'), hosts, elif, false),
    danielRow,
  )
  return {
    ...world,
    id,
    elif,
    daniel,
    roster,
    readHosts,
    // Reads the hosts anew for each call, so a second save is planned against what the server
    // holds by then.
    save: async () => roster.commit({ eventTypeId: id, hosts: await readHosts(), mode: 'collective' }),
    // The counts come in the order add, check, remove, which is also the order in which a save
    // sends them.
    countWrites: () => [ADD, CHECK, REMOVE].map(endpoint => world.backend.requests.to(endpoint).length),
    partsOf: ({ added, checkEdits, removed }: RosterDraft) => [
      added.map(({ email }) => email),
      Object.keys(checkEdits),
      removed.map(({ hostKey }) => hostKey),
    ],
  }
}

test('changes to hosts are saved in order, and only successful ones are reported to telemetry', async () => {
  const { roster, save, countWrites, readHosts, elif, usageEvents } = await openEditedLink()
  expect(await save()).toMatchObject({ kind: 'clean', eventType: { name: 'Call' } })
  expect(countWrites()).toEqual([1, 1, 1])
  expect(roster.isDirty).toBe(false)
  // Skips the owner, who comes first. Elif is left as joined and Ada as invited; Daniel is gone.
  const [, ...others] = await readHosts()
  expect(others.map(({ cohost }) => [cohost?.host_key === elif, cohost?.cohost_status])).toEqual([
    [true, 'joined'],
    [false, 'invited'],
  ])
  // The comparison is exact, so it also shows that adding Ada has no event of its own. The three
  // hosts are the owner, Elif and Ada.
  expect(usageEvents).toEqual([
    ['calendar_cohost_check_availability_toggled', { on: false }],
    ['calendar_cohost_removed', { had_grant: true }],
    ['calendar_event_type_saved', { mode: 'collective', host_count: 3, external_count: 1 }],
  ])
})

test('after a failed request, the draft contains exactly what the server lacks', async () => {
  // The two faults differ in what the server did: a refusal changes nothing, while a request
  // dropped after its effect has turned the switch although the client sees a failure.
  const refused: Fault = { answer: json({ status: 1, error_code: 'scheduling_conflict' }, 409) }
  const cases: [Fault, isTurned: boolean][] = [
    [refused, false],
    [{ drop: 'after-effect' }, true],
  ]
  for (const [fault, isTurned] of cases) {
    const { roster, save, countWrites, partsOf, elif, daniel, backend } = await openEditedLink()
    backend.faults.plan(CHECK, fault, 2)
    expect(await save()).toMatchObject({ kind: 'partial' })
    // Saving stops at the first failure, so Daniel's removal is never sent and stays in the draft.
    expect(countWrites()[2]).toBe(0)
    // Ada is missing in both cases because her request went out before the failing one.
    expect(partsOf(roster.draft)).toEqual([[], isTurned ? [] : [elif], [daniel]])
    const conflict = 'calendar.scheduling.hostErrors.scheduling_conflict'
    // An error belongs to a row only while its change is still pending. If the switch was turned
    // after all, no row is to blame and the section shows a general message.
    expect([...roster.rowErrors]).toEqual(isTurned ? [] : [[elif, conflict]])
    expect(roster.sectionErrorKey).toBe(isTurned ? `${ERRORS}.saveFailed` : null)
  }
})

test('if the hosts cannot be read after saving, the draft stays, and saving again sends nothing twice', async () => {
  const { roster, save, countWrites, partsOf, readHosts, elif, daniel, backend, id } = await openEditedLink()
  // Read before the fault is planned, since save() would read the hosts itself and run into the
  // fault.
  const hosts = await readHosts()
  backend.faults.plan(READ, { drop: 'before-effect' }, 2)
  expect(await roster.commit({ eventTypeId: id, hosts, mode: 'collective' })).toEqual({
    kind: 'unknown',
    eventType: null,
  })
  // All three writes have reached the server, but without a new list nothing counts as done, so
  // the whole draft is kept.
  expect(partsOf(roster.draft)).toEqual([['ada@guest.example'], [elif], [daniel]])
  expect(roster.sectionErrorKey).toBe(`${ERRORS}.outcomeUnknown`)

  expect(await save()).toMatchObject({ kind: 'clean' })
  // The counts have not grown: compared with the fresh hosts, the draft has nothing left to send.
  expect(countWrites()).toEqual([1, 1, 1])
  expect([roster.isDirty, roster.sectionErrorKey]).toEqual([false, null])
})

test('a reset during saving brings back neither the draft nor its errors', async () => {
  const { roster, save, backend } = await openEditedLink()
  const { promise, resolve } = Promise.withResolvers<void>()
  // Holds the request until the promise resolves, which leaves time to reset while the save is
  // under way.
  backend.faults.plan(CHECK, { heldUntil: promise, drop: 'before-effect' })
  backend.faults.plan(CHECK, { drop: 'before-effect' })
  const saving = save()
  // Without this wait the reset could run before the request is sent, and the test would miss the
  // case it is for.
  await backend.requests.waitFor(CHECK)
  roster.reset()
  resolve()
  // The caller still learns the outcome of the save; only the roster's own state stays cleared.
  expect(await saving).toMatchObject({ kind: 'partial' })
  expect([roster.isDirty, roster.sectionErrorKey, roster.rowErrors.size]).toEqual([false, null, 0])
})

test('if the server has switched off co-hosts, the draft stays and a message says why', async () => {
  const { roster, readHosts, countWrites, backend, id } = await openEditedLink()
  const [hosts, before] = [await readHosts(), roster.draft]
  // Switched off after the hosts were read, so the save still plans all its requests and fails at
  // the first, the add.
  backend.store.of(cohostAccess).isEnabled = false
  expect(await roster.commit({ eventTypeId: id, hosts, mode: 'collective' })).toMatchObject({
    kind: 'unknown',
  })
  expect(countWrites()).toEqual([1, 0, 0])
  // Compares identity, not content: the draft must be the same object as before.
  expect(roster.draft).toBe(before)
  expect([roster.gateOff, roster.sectionErrorKey]).toEqual([true, `${ERRORS}.v2Unavailable`])
})

test('an invitation can be sent again one at a time, and its link can be copied while it is open', async () => {
  const { createLink, scheduling, setUp, backend } = await openBookingLinks()
  const { id } = await createLink({ assignmentMode: 'collective' })
  const { host_key: key } = scheduling.addHost(id, 'ada@guest.example')
  const copies: string[] = []
  // push returns the new length, so the first copy succeeds (1 < 2) and the second fails (2 < 2 is
  // false).
  const writeClipboard = async (text: string): Promise<boolean> => copies.push(text) < 2
  const roster = setUp(() => useCohostRoster({ writeClipboard }))

  scheduling.takeHostStep(key, 'expire')
  // An expired invitation has no link to copy: the caller is told to read the hosts again, and the
  // clipboard is not written.
  expect(await roster.copyInviteLink(id, key)).toEqual({ reread: true })
  expect(roster.copyErrors.get(key)).toBe(`${ERRORS}.copyLinkStale`)

  // Both calls start before either has finished. The second gets no host and sends no request.
  const [first, second] = await Promise.all([roster.resend(id, key), roster.resend(id, key)])
  expect([first.host?.cohost?.cohost_status, second.host]).toEqual(['invited', null])
  expect(backend.requests.to(`POST ${LINK}/hosts/{host}/resend`)).toHaveLength(1)
  expect([roster.resent.has(key), roster.resending.has(key)]).toEqual([true, false])

  expect(await roster.copyInviteLink(id, key)).toEqual({ reread: false })
  expect(copies).toEqual([expect.stringContaining(key)])
  // The successful copy has also cleared the earlier error about the stale link.
  expect([roster.copied.has(key), roster.copyErrors.size]).toEqual([true, 0])
  await roster.copyInviteLink(id, key)
  expect(roster.copyErrors.get(key)).toBe(`${ERRORS}.copyLinkFailed`)
  await expect.poll(() => roster.copied.has(key)).toBe(false)

  // After a bounce the invitation cannot be sent again, so the call returns no host and asks for a
  // new read.
  scheduling.takeHostStep(key, 'bounce')
  expect(await roster.resend(id, key)).toEqual({ host: null, reread: true })
  expect(roster.resendErrors.get(key)).toBe(`${ERRORS}.resendFailed`)
})
