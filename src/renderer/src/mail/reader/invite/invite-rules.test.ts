/*
 * Checks two rules of the invitation's card against tables of cases: the words `describeTiming`
 * gives for a meeting, and the key and name `responderLine` picks for an answer. Each case spreads
 * its own fields over `MEETING`. The current time is passed in as a fixed noon, so the machine's
 * clock plays no part.
 */
import { expect, test } from 'vitest'
import type { CalendarInvitation } from '#shared/types/email.ts'
import { describeTiming, responderLine } from './invite-rules.ts'

const NOON = new Date(2026, 2, 10, 12).getTime()
/**
 * Months count from zero, so 2 is March. A day past its end rolls over: `local(39, 9)` is 9:00 on
 * 8 April.
 */
const local = (...time: [day: number, hour: number, minute?: number]) =>
  new Date(2026, 2, ...time).toISOString()
const MEETING = { method: 'REQUEST', status: 'CONFIRMED', isAllDay: false } as CalendarInvitation
const ALL_DAY = { isAllDay: true }

// Many rows sit at a limit. A start in 5 seconds rounds to 0 minutes and is raised to 1, 110
// minutes are cut to 1 hour, and day 40 is 30 days away, where the text stops.
test.each([
  ['over', local(10, 10), local(10, 11), {}],
  ['', local(3, 10), local(3, 11), { recurrenceRule: 'FREQ=WEEKLY' }],
  ['now', local(10, 11), local(10, 13), {}],
  ['in 1 minute', local(10, 12), local(10, 13), { startTime: new Date(NOON + 5000).toISOString() }],
  ['in 59 minutes', local(10, 12, 59), local(10, 14), {}],
  ['in 1 hour', local(10, 13, 50), local(10, 14), {}],
  ['in 11 hours', local(10, 23), local(11, 2), {}],
  ['tomorrow', local(11, 1), local(11, 2), {}],
  ['in 29 days', local(39, 9), local(39, 10), {}],
  ['', local(40, 9), local(40, 10), {}],
  ['', '', '', {}],
  ['today', '2026-03-10T00:00Z', '2026-03-11T00:00Z', ALL_DAY],
  ['tomorrow', '2026-03-11T00:00Z', '2026-03-12T00:00Z', ALL_DAY],
  ['now', '2026-03-09T00:00Z', '2026-03-12T00:00Z', ALL_DAY],
  ['over', '2026-03-09T00:00Z', '2026-03-10T00:00Z', ALL_DAY],
  ['', local(11, 9), local(11, 10), { method: 'COUNTER' }],
  ['', local(11, 9), local(11, 10), { status: 'Cancelled' }],
] as const)('at noon of the tenth it is "%s" for %s to %s', (expected, startTime, endTime, fields) => {
  const invitation = { ...MEETING, startTime, endTime, ...fields }
  const words = { 'mail.invite.ended': 'over', 'mail.invite.inProgress': 'now' } as const
  const t = (key: string) => words[key as keyof typeof words]
  expect(describeTiming(invitation, NOON, 'en-US', t)).toBe(expected)
  // This is no valid language tag, so `Intl` throws and only the texts from `t` remain.
  expect(describeTiming(invitation, NOON, 'no locale', t)).toBe(
    /day|hour|minute|tomorrow/.test(expected) ? '' : expected,
  )
})

test.each([
  ['COUNTER', 'NEEDS-ACTION', 'responderProposed'],
  ['COUNTER', 'TENTATIVE', 'responderProposedTentative'],
  ['COUNTER', 'DECLINED', 'responderProposedDeclined'],
  ['REPLY', 'ACCEPTED', 'responderAccepted'],
  ['REPLY', 'NEEDS-ACTION', undefined],
  ['REQUEST', 'ACCEPTED', undefined],
  ['DECLINECOUNTER', 'ACCEPTED', 'organizerDeclinedProposal'],
] as const)('%s of somebody who is %s reads %s', (method, status, key) => {
  // The blank name makes the address the expected label.
  const responder = { email: 'jo@example.com', name: ' ', status, isOrganizer: false, isOptional: false }
  expect(responderLine({ ...MEETING, method, responder, organizer: responder })).toEqual(
    key ? { key: `mail.invite.${key}`, name: 'jo@example.com' } : null,
  )
})
