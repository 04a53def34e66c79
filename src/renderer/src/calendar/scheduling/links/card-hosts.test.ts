/*
 * Checks what a booking link's card shows: its problems, the answers it waits for and the chips of
 * its hosts. All tests build their hosts with one helper and pass them straight to the functions,
 * so no panel or server is involved.
 */
import { expect, test } from 'vitest'
import type { SchedulingCohostStatus, SchedulingEventType, SchedulingHost } from '#shared/types/scheduling.ts'
import { cardHostChips } from './card-hosts.ts'
import { cardAwaitingState, cardReasonLines } from './card-reasons.ts'

const KEYS = 'calendar.scheduling.card'
const LINK = { status: 'active', assignmentMode: 'collective' } as SchedulingEventType

/**
 * The address doubles as the host's key, so a problem can name its host by address. The name
 * "Owner" is what makes a host the owner.
 */
const host = (name: string, email: string, status: SchedulingCohostStatus = 'joined'): SchedulingHost =>
  ({
    dorov_id: email,
    display_name: name,
    cohost: {
      host_key: email,
      invited_email: email,
      cohost_status: status,
      relationship: name === 'Owner' ? 'owner' : 'external',
    },
  }) as SchedulingHost
const OWNER = host('Owner', 'ada@home.example')

test('a card lists each problem once, the most serious first, with its solution', () => {
  // The third host has a blank name, which leads to the unnamed text.
  const hosts = [OWNER, host('Bo Berg', 'bo@x.example'), host(' ', 'cy@x.example')]
  // Eight problems give six lines: Bo's repeated one and the second unknown code are dropped.
  const lines = cardReasonLines(
    [
      { code: 'odd' },
      { code: 'host_calendar_unreadable', hostKey: 'cy@x.example' },
      { code: 'host_calendar_unreadable', hostKey: 'bo@x.example' },
      { code: 'host_calendar_unreadable', hostKey: 'bo@x.example' },
      { code: 'schedule_no_calendar', hostKey: 'bo@x.example' },
      { code: 'odder' },
      { code: 'owner_calendar_unreadable' },
      { code: 'owner_no_calendar' },
    ],
    hosts,
  )
  // Cy stays before Bo because problems of equal priority keep the order in which they came.
  expect(lines.map(({ textKey, textParams, action }) => [textKey, textParams, action.kind])).toEqual([
    [`${KEYS}.ownerNoCalendar`, {}, 'connect'],
    [`${KEYS}.ownerUnreadable`, {}, 'reconnect'],
    [`${KEYS}.hostNoCalendarLeft`, { name: 'Bo Berg' }, 'none'],
    [`${KEYS}.hostUnreadableUnnamed`, {}, 'dontCount'],
    [`${KEYS}.hostUnreadable`, { name: 'Bo Berg' }, 'dontCount'],
    [`${KEYS}.unavailable`, {}, 'none'],
  ])
  expect(cardReasonLines(undefined, hosts)).toEqual([])
})

test('a card says whose answer the link waits for, and mentions expired invitations only when no others are open', () => {
  const invited = (count: number) =>
    Array.from({ length: count }, (_, n) => host('', `i${n}@x.example`, 'invited'))
  const expired = [host('', 'e1@x.example', 'expired'), host('', 'e2@x.example', 'expired')]
  const joined = host('Bo', 'bo@x.example')
  // Each case lists the hosts besides the owner. Only the fields named here are compared, so a
  // case can leave out what it does not test.
  const cases: [SchedulingHost[], object | null][] = [
    [[...invited(1), ...expired], { invited: 1, expired: 2, lineKey: `${KEYS}.awaitingOnlyYouOne` }],
    [[...invited(1), joined], { lineParams: { name: 'i0@x.example' } }],
    [[...invited(3), joined], { lineKey: `${KEYS}.awaitingNotCheckedMany`, lineParams: { count: 3 } }],
    [expired, { lineKey: `${KEYS}.expiredMany`, lineParams: { count: 2 } }],
    [[joined], null],
  ]
  for (const [others, awaited] of cases) {
    const state = cardAwaitingState(LINK, [OWNER, ...others], true)
    if (awaited) expect(state).toMatchObject(awaited)
    else expect(state).toBeNull()
  }
  const hosts = [OWNER, ...invited(1)]
  expect(cardAwaitingState(LINK, hosts, false)).toBeNull()
  expect(cardAwaitingState({ ...LINK, status: 'inactive' }, hosts, true)).toBeNull()
})

test('hosts with the same first name also show their address', () => {
  // Three hosts shorten to "ada", ignoring case. Ada Berg gets "a.berg" added. For ada Quill the
  // address would only repeat the label, and the invited guest has not been revealed, so both stay
  // plain.
  const shown = cardHostChips(LINK, [
    host('Owner', 'mara@home.example'),
    host('Ada Berg', 'a.berg@x.example'),
    host('ada Quill', 'ADA@x.example'),
    host('', 'ada@guest.example', 'invited'),
    host('cy@x.example', 'cy@x.example'),
  ])
  expect(shown?.chips.map(({ label, title, pending }) => [label, title, pending])).toEqual([
    ['Owner', 'Owner · mara@home.example', false],
    ['Ada · a.berg', 'Ada Berg · a.berg@x.example', false],
    ['ada', 'ada Quill · ada@x.example', false],
    ['ada', 'ada@guest.example', true],
  ])
  // Four chips fit on the card, so the fifth host lands in the rest.
  expect(shown?.rest.map(({ label }) => label)).toEqual(['cy'])
  expect(cardHostChips(LINK, [OWNER])).toBeNull()
})
