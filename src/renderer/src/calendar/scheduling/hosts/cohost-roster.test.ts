/*
 * Checks the rules for a link's hosts without a server or a window: how rows are derived from
 * saved hosts and a draft, how the draft changes, how typed addresses are classified and how a
 * draft becomes save steps. Saved hosts and the draft are separate inputs throughout, and a row is
 * the result of both. The hosts come from two small builders, and the owner stands first in each
 * list that is passed on.
 */
import { expect, test } from 'vitest'
import type { SchedulingBooking, SchedulingCohost, SchedulingHost } from '#shared/types/scheduling.ts'
import { lookupHostInput, withServerLookup } from './cohost-lookup.ts'
import { buildHostRows, countFutureHostBookings, HOST_BOOKINGS_PAGE_LIMIT } from './cohost-roster.ts'
import {
  addDraftHost,
  emptyRosterDraft,
  type HostRow,
  type RosterDraft,
  removeDraftHost,
  setDraftCheck,
} from './roster-draft.ts'
import { planRosterOps, rebaseRosterDraft } from './roster-save.ts'

const hostNamed = (name: string, fields: Partial<SchedulingHost> = {}): SchedulingHost => ({
  dorov_id: name,
  calendar_id: name,
  display_name: name,
  role: 'optional',
  status: 'accepted',
  invited_at: '2027-01-04T09:00:00Z',
  responded_at: null,
  ...fields,
})

const withCohost = (name: string, cohost: Partial<SchedulingCohost> = {}): SchedulingHost =>
  hostNamed(name, {
    cohost: {
      host_key: `key-${name}`,
      invited_email: `${name}@x.example`,
      cohost_status: 'joined',
      check_availability: true,
      shares_availability: true,
      relationship: 'external',
      availability_schedule_id: null,
      ...cohost,
    },
  })

/**
 * Has to come first in the lists, because `lookupHostInput` takes the first host for the user.
 */
const OWNER = withCohost('mara', { relationship: 'owner' })
const notSharing = { shares_availability: false, check_availability: false }

const rowOf = (hosts: readonly SchedulingHost[], draft: RosterDraft, key: string): HostRow => {
  const row = buildHostRows(hosts, draft).find(candidate => candidate.key === key)
  // Fails with the missing key, where an undefined row would only cause an unclear error later.
  if (!row) throw new Error(`There is no row ${key}`)
  return row
}

test("each host's row shows what they have agreed to, and its switch is locked where it has no effect", () => {
  // The host, then the expected state, status, position of the switch, and whether it is locked.
  const cases: [SchedulingHost, string, string, boolean, boolean][] = [
    [withCohost('a'), 'shared', 'shared', true, false],
    [withCohost('a', { check_availability: false }), 'shared', 'notChecking', false, false],
    [withCohost('a', notSharing), 'not_sharing', 'stoppedSharing', false, true],
    [withCohost('a', { relationship: 'same_org' }), 'joined', 'joined', true, false],
    [withCohost('a', { relationship: 'same_org', ...notSharing }), 'joined', 'notChecking', false, true],
    [withCohost('broken'), 'unreadable', 'unreadable', true, false],
    [withCohost('a', { cohost_status: 'invited' }), 'invited', 'invited', false, true],
    [withCohost('a', { cohost_status: 'undeliverable' }), 'undeliverable', 'undeliverable', false, true],
    [hostNamed('a', { role: 'required' }), 'joined', 'joined', true, true],
    [hostNamed('a'), 'joined', 'notChecking', false, true],
    [hostNamed('a', { status: 'declined' }), 'invited', 'invited', false, true],
  ]
  // Passed along in every case, but it concerns only `key-broken`. That host shares and is checked
  // like the first one, and still shows as unreadable.
  const problems = [{ code: 'host_calendar_unreadable', hostKey: 'key-broken' }]
  for (const [host, state, status, switchValue, switchLocked] of cases) {
    // The first row is the owner's, so the second one belongs to the host under test.
    const [, row] = buildHostRows([OWNER, host], emptyRosterDraft, problems)
    expect(row).toMatchObject({ state, switchValue, switchLocked })
    expect(row?.statusKey).toBe(`calendar.scheduling.cohost.row.${status}`)
  }

  // An expired invitation can be sent again, but its link can no longer be copied. One that could
  // not be delivered allows neither.
  const invitations = ['invited', 'expired', 'undeliverable'].map(cohost_status =>
    rowOf([OWNER, withCohost('a', { cohost_status } as SchedulingCohost)], emptyRosterDraft, 'key-a'),
  )
  expect(invitations.map(({ canResend, canCopyLink }) => [canResend, canCopyLink])).toEqual([
    [true, true],
    [true, false],
    [false, false],
  ])
  // Even a draft that lists the owner as removed leaves the owner's row in place.
  const removed = { ...emptyRosterDraft, removed: [{ hostKey: 'key-mara', email: '' }] }
  expect(buildHostRows([OWNER], removed)).toMatchObject([{ state: 'owner', canRemove: false }])
})

test('switching back and forth, or removing and adding the same host, leaves no change', () => {
  const hosts = [OWNER, withCohost('ada')]
  const turned = setDraftCheck(emptyRosterDraft, hosts, 'key-ada', false)
  expect(turned.checkEdits).toEqual({ 'key-ada': false })
  // An edit is kept only while it differs from the saved switch. Ada's is on, so turning it off
  // and on again empties the draft.
  expect(setDraftCheck(turned, hosts, 'key-ada', true)).toEqual(emptyRosterDraft)
  // The owner's switch cannot be edited, and the very same draft comes back.
  expect(setDraftCheck(emptyRosterDraft, hosts, 'key-mara', false)).toBe(emptyRosterDraft)

  // Starts from the draft in which Ada's switch is off. Adding her again below gives an empty
  // draft, so the removal has to drop that edit too.
  const removed = removeDraftHost(turned, rowOf(hosts, turned, 'key-ada'))
  expect(buildHostRows(hosts, removed)).toHaveLength(1)
  // Someone removed in the draft no longer counts as present, so the address can be added again
  // and is not a duplicate.
  expect(lookupHostInput(' ADA@x.example ', hosts, removed, []).kind).toBe('add')
  expect(addDraftHost(removed, hosts, ' ADA@x.example ')).toEqual(emptyRosterDraft)

  const known = { displayName: 'Bo', relationship: 'same_org' } as const
  const added = addDraftHost(emptyRosterDraft, hosts, 'bo@x.example', known)
  // Addresses are compared without regard to case, and adding one twice returns the same draft.
  expect(addDraftHost(added, hosts, 'BO@x.example')).toBe(added)
  // Added hosts have no key from the server yet; their rows are found by `draft:` and the address.
  const row = rowOf(hosts, setDraftCheck(added, hosts, 'draft:bo@x.example', false), 'draft:bo@x.example')
  expect(row).toMatchObject({ label: 'Bo', switchValue: false, switchLocked: false, confirmRemove: false })
  expect(removeDraftHost(added, row)).toEqual(emptyRosterDraft)
})

test("an address is classified by what the window knows, and then by the server's answer", () => {
  // The last host has no invited address. It is found by the part after `email:`, whatever its
  // case.
  const hosts = [OWNER, withCohost('ada'), hostNamed('email:Old@x.example')]
  const draft = addDraftHost(emptyRosterDraft, hosts, 'new@x.example')
  // The cases below are, in order: no address at all, one of the user's own, the owner's, a saved
  // host's, one held in an id, and one that only the draft contains.
  const kindOf = (typed: string): string => lookupHostInput(typed, hosts, draft, ['Own@x.example']).kind
  expect(
    ['ada', 'own@x.example', 'MARA@x.example', 'ada@x.example', 'old@x.example', 'new@x.example'].map(kindOf),
  ).toEqual(['none', 'self', 'self', 'duplicate', 'duplicate', 'duplicate'])

  const local = lookupHostInput('Bo <bo@x.example>', hosts, draft, [])
  expect(local).toEqual({ kind: 'add', email: 'bo@x.example' })
  // `sharing` is neither `same_org` nor `other`, so the person is known but external.
  const answer = { address: 'bo@x.example', result: 'sharing', displayName: 'Bo' } as const
  expect(withServerLookup(local, answer)).toMatchObject({ kind: 'known', relationship: 'external' })
  expect(withServerLookup(local, { ...answer, result: 'other' }).kind).toBe('outside')
  expect(withServerLookup(local, { ...answer, address: 'b@x.example' })).toBe(local)
  expect(withServerLookup({ kind: 'duplicate' }, answer).kind).toBe('duplicate')
})

test('calendars are added before others are removed, and nothing else is saved for a host who is removed', () => {
  const hosts = [
    OWNER,
    withCohost('off', { check_availability: false }),
    withCohost('on'),
    withCohost('leaving'),
  ]
  const draft: RosterDraft = {
    added: [{ email: 'new@x.example' }, { email: 'on@x.example' }],
    removed: [
      { hostKey: 'key-leaving', email: '' },
      { hostKey: 'key-gone', email: 'gone@x.example' },
    ],
    checkEdits: { 'key-on': false, 'key-leaving': false, 'key-off': true },
  }
  // `key-off` is expected before `key-on`, as in the list of hosts, although the draft names them
  // the other way round.
  expect(planRosterOps(hosts, draft)).toEqual([
    { kind: 'add', email: 'new@x.example' },
    { kind: 'check', hostKey: 'key-off', value: true },
    { kind: 'check', hostKey: 'key-on', value: false },
    { kind: 'remove', hostKey: 'key-leaving' },
  ])

  // A person who was added with their calendar but has joined without it leaves a switch to set.
  const known = { displayName: 'Off', relationship: 'external', check: true } as const
  // The saved host has the check off and the draft wants it on. The addition is dropped because
  // the person is a host now, and the difference lives on as a switch edit.
  const added = { ...emptyRosterDraft, added: [{ email: 'off@x.example', known }] }
  expect(rebaseRosterDraft(added, hosts)).toEqual({ ...emptyRosterDraft, checkEdits: { 'key-off': true } })
})

test('future bookings of a host are counted only if all of them can be read', () => {
  const now = Date.parse('2027-03-01T12:00:00Z')
  // Starts 21 hours after `now`, so an unchanged booking counts as a future one with Ada.
  const booking = (fields: Partial<SchedulingBooking> = {}): SchedulingBooking =>
    ({
      status: 'confirmed',
      startTime: '2027-03-02T09:00:00Z',
      hosts: [OWNER, withCohost('ada')],
      ...fields,
    }) as SchedulingBooking
  const ada = rowOf([OWNER, withCohost('ada')], emptyRosterDraft, 'key-ada')
  // Null means that the number is unknown, which differs from 0. In the second case Ada is found
  // by key and by address but not in the booking with the owner alone, which gives 2. A booking
  // that starts exactly at `now` is not a future one. A missing host list, an unreadable time or a
  // full page, after which more may follow, makes the count null.
  const cases: [SchedulingBooking[] | null, number | null][] = [
    [[], 0],
    [[booking(), booking({ hosts: [OWNER] }), booking({ hosts: [hostNamed('email:ada@x.example')] })], 2],
    [[booking({ status: 'cancelled' }), booking({ startTime: '2027-03-01T12:00:00Z' })], 0],
    [[booking(), booking({ hosts: undefined })], null],
    [[booking({ startTime: 'soon' })], null],
    [Array.from({ length: HOST_BOOKINGS_PAGE_LIMIT }, () => booking()), null],
    [null, null],
  ]
  for (const [bookings, count] of cases) expect(countFutureHostBookings(bookings, ada, now)).toBe(count)
})
