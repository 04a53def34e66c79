/*
 * Checks the rules of a tidy-up on plain data: how a user's corrections rearrange a plan, how the
 * results of several accounts become one message, and how the progress figure moves. One fixture
 * plan serves the first two parts, and small builders wrap it in applied results. The tables
 * compare short strings, so that a failing case can be read at a glance.
 */
import { expect, test } from 'vitest'
import type { TidyApplyResult, TidyPlan } from '#shared/mail/tidy.ts'
import { advanceProgress } from './tidy-progress.ts'
import { composeResult } from './tidy-result.ts'
import { type PlanReview, reviewPlan, STAYS } from './tidy-review.ts'

const email = (emailId: string) => ({ emailId, subject: `About ${emailId}`, from: 'Ada <ada@mail.test>' })

/**
 * `given` is spread last, so it can replace any default, the ids included.
 */
const planOf = (planId: string, given: Partial<TidyPlan> = {}): TidyPlan => ({
  planId,
  accountId: planId,
  sourceFolderId: 'INBOX',
  scope: 'week',
  groups: [],
  unsure: [],
  classified: 0,
  hasMore: false,
  ...given,
})

const PLAN = planOf('p', {
  groups: [
    { folderId: 'bills', folderName: 'Bills', emails: [{ ...email('b1'), probability: 0.9 }] },
    {
      folderId: 'trips',
      folderName: 'Trips',
      emails: ['t1', 't2'].map(id => ({ ...email(id), probability: null })),
    },
  ],
  unsure: [email('u1'), email('u2')],
  destinationFolders: [
    { id: 'trips', name: 'Trips' },
    { id: 'new:0', name: 'Club', isNew: true },
  ],
})

/**
 * Turns a review into one line per group, such as "Trips t1 t2". A group that has lost its rows
 * still gives its name, and the line of unsure messages comes last even when it is empty.
 */
const rowsOf = ({ groups, unsure }: PlanReview) => [
  ...groups.map(({ folder, rows }) => [folder.name, ...rows.map(row => row.email.emailId)].join(' ')),
  ['?', ...unsure.map(row => row.email.emailId)].join(' '),
]

test.each<[string, Record<string, string>, string[]]>([
  ['nothing is changed', {}, ['Bills b1', 'Trips t1 t2', '? u1 u2']],
  [
    'a message goes to another group, and the one that it leaves keeps its place',
    { b1: 'trips' },
    ['Bills', 'Trips b1 t1 t2', '? u1 u2'],
  ],
  [
    'an unsure message goes to a folder without a group',
    { u2: 'new:0', t1: 'new:0' },
    ['Bills b1', 'Trips t2', 'Club t1 u2', '? u1'],
  ],
  ['the folder is none of the plan', { b1: 'gone', u1: 'gone' }, ['Bills b1', 'Trips t1 t2', '? u1 u2']],
  ['the user thinks again', { u1: STAYS }, ['Bills b1', 'Trips t1 t2', '? u1 u2']],
])('a plan as corrected when %s', (_name, choices, expected) => {
  // A choice is keyed by plan and message with a NUL character between them, so "b1" of plan "p"
  // becomes "p\0b1".
  const byKey = new Map(Object.entries(choices).map(([id, folderId]) => [`p\0${id}`, folderId]))
  expect(rowsOf(reviewPlan(PLAN, byKey))).toEqual(expected)
})

/**
 * PLAN replaces the defaults of `planOf`, its id "p" included. The ids "a" and "b" that the table
 * expects therefore come from the result.
 */
const applied = (planId: string, given: Partial<TidyApplyResult>) => ({
  plan: planOf(planId, PLAN),
  result: { planId, moved: 0, pending: 0, failed: [], createdFolders: 0, destinations: [], ...given },
})
const to = (folderName: string, count: number) => ({ folderName, count, folderId: folderName.toLowerCase() })
/**
 * "t1" is in PLAN and is reported by its subject. "gone" is in none of its groups, so its bare id
 * is expected.
 */
const failed = (...emailIds: string[]) =>
  emailIds.map(emailId => ({ emailId, folderId: 'bills', reason: 'rejected' as const }))

// The columns after the name are the applied plans, the number of accounts that failed as a whole,
// the text, the subtext and the plans that can be undone. Pending mail counts as moved: 30 + 10 +
// 7 gives 47, and Bills is 30 + 12 = 42.
test.each<[string, ReturnType<typeof applied>[], number, string, string | undefined, string[]]>([
  [
    'folders of one name in two accounts count as one',
    [
      applied('a', { moved: 30, destinations: [to('Bills', 30)] }),
      applied('b', { moved: 10, pending: 7, destinations: [to('Bills', 12), to('Trips', 5)] }),
    ],
    0,
    '47 messages moved to 2 folders',
    'Bills (42) · Trips (5) · 7 still on the way to the server',
    ['a', 'b'],
  ],
  [
    'a failed message is named before a failed account',
    [applied('a', { moved: 1, destinations: [to('Bills', 1)], failed: failed('t1', 'gone') })],
    1,
    'Only 1 message was moved to Bills',
    '2 not moved: About t1 · gone',
    ['a'],
  ],
  [
    'one account has failed as a whole',
    [applied('a', { moved: 2, createdFolders: 1, destinations: [to('Club', 2)] })],
    1,
    'Only 2 messages were moved to Club',
    '1 new folder · 1 mailbox could not be tidied',
    ['a'],
  ],
  [
    'four folders are too many to name',
    [applied('a', { moved: 4, destinations: ['A', 'B', 'C', 'D'].map(name => to(name, 1)) })],
    0,
    '4 messages moved to 4 folders',
    'A (1) · B (1) · C (1) · +1',
    ['a'],
  ],
  ['nothing was left', [applied('a', {})], 0, 'No mail was moved', 'There was nothing left to move.', []],
])('the result when %s', (_name, plans, hardFailures, text, subtext, planIds) => {
  expect(composeResult(plans, hardFailures)).toMatchObject({ text, subtext, planIds })
})

test('the progress catches up with the finished work, and never reaches the total before it', () => {
  const figures = [0]
  // The finished work stays at 40 of 100 for all ticks, so any growth beyond 40 is the figure's
  // own.
  for (let tick = 0; tick < 3000; tick++) figures.push(advanceProgress(figures.at(-1) ?? 0, 40, 100))
  expect(figures[1]).toBe(10)
  // The figure has to land on 40 exactly; coming close is not enough.
  expect(figures).toContain(40)
  // Sorting changes nothing, so the figure never went back.
  expect(figures).toEqual(figures.toSorted((one, other) => one - other))
  expect(figures.at(-1)).toBeGreaterThan(90)
  expect(figures.at(-1)).toBeLessThan(99)
  // With all work finished, the figure must still rise from 94, above the range where it waits.
  expect(advanceProgress(94, 100, 100)).toBeGreaterThan(94)
  // A total of zero must not lead to a division that gives NaN.
  expect(advanceProgress(0, 0, 0)).toBe(0)
})
