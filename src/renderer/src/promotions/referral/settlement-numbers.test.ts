/*
 * Checks the texts, the progress and the marking of people with small views built by `viewOf`.
 * Each test lists inputs beside the expected result, and `sentTo` supplies a latest send where one
 * matters. Nothing is rendered, and the expected texts are compared by the last part of their key
 * only.
 */
import { expect, test } from 'vitest'
import type { ReferralSendAnswer } from '#shared/types/referral.ts'
import { exampleOverview } from '#tests/support/example-campaign.ts'
import {
  descriptionKeyOf,
  latestPeopleOf,
  progressOf,
  type SettlementView,
  titleKeyOf,
} from './settlement-numbers.ts'

/**
 * By default 2 were accepted, 8 remain and nobody is shown. `fields` is spread last and can
 * replace any part.
 */
const viewOf = (
  { accepted = 2, remaining = 8, shown = [] as readonly string[] },
  fields: Partial<SettlementView> = {},
): SettlementView => {
  const { quota, settlement } = exampleOverview({ accepted, remaining })
  const people = shown.map(id => ({ recipient_id: id, name: '', email: id, accepted_at: '' }))
  const state = remaining === 0 ? 'exhausted' : settlement.state
  return {
    settlement: { ...settlement, state, invited_people: people },
    quota,
    latestResult: null,
    remainingInvitable: 5,
    submittedCount: 0,
    hideInviteHint: false,
    ...fields,
  }
}

/**
 * Holds just the two fields that the tested functions read, hence the cast.
 */
const sentTo = (...ids: string[]) =>
  ({
    accepted_count: ids.length,
    deliveries: ids.map(id => ({ recipient_id: id })),
  }) as Partial<ReferralSendAnswer> as ReferralSendAnswer

test('the texts describe the latest send, or else the remaining invitations', () => {
  const latestResult = sentTo('a', 'b', 'c')
  // With a latest send, a description appears only if fewer were accepted than chosen: 3 of 5 gets
  // one, 3 of 3 does not.
  const cases = [
    [viewOf({}), 'partialTitle', 'partialDescription'],
    [viewOf({}, { hideInviteHint: true }), 'partialTitle', undefined],
    [viewOf({}, { remainingInvitable: 0 }), 'partialTitle', undefined],
    [viewOf({ accepted: 0 }), 'neverTitle', 'neverDescription'],
    [viewOf({ remaining: 0 }), 'exhaustedTitle', 'exhaustedDescription'],
    [viewOf({ remaining: 0 }, { latestResult, submittedCount: 5 }), 'latestTitle', 'accepted'],
    [viewOf({}, { latestResult, submittedCount: 3 }), 'latestTitle', undefined],
    [viewOf({}, { latestResult }), 'latestTitle', undefined],
  ] as const
  // A key of null turns into undefined here, which is why the table says undefined.
  for (const [view, title, description] of cases)
    expect([titleKeyOf(view), descriptionKeyOf(view)].map(key => key?.split('.').at(-1))).toEqual([
      title,
      description,
    ])
})

test('the progress is a share of everybody who was invited or still can be', () => {
  // 1 of 8 is 12.5 and rounds up to 13; the first row shows that a total of 0 gives 0 and not NaN.
  const cases = [
    [0, 0, 0],
    [1, 2, 33],
    [2, 1, 67],
    [1, 7, 13],
    [4, 0, 100],
  ] as const
  for (const [accepted, remainingInvitable, percent] of cases)
    expect(progressOf(viewOf({ accepted }, { remainingInvitable }))).toEqual({
      total: accepted + remainingInvitable,
      percent,
    })
})

test('the people of the latest send are marked only if the list also shows others', () => {
  const latestResult = sentTo('a', 'b')
  // Spread into an array, so the order of the deliveries is compared as well.
  const markedOf = (...shown: string[]) => [...latestPeopleOf(viewOf({ shown }, { latestResult }))]
  expect(markedOf('a', 'b', 'c')).toEqual(['a', 'b'])
  expect(markedOf('a', 'b')).toEqual([])
})
