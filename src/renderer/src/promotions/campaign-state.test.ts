/*
 * Checks how the campaign's state follows from the backend's answers and the stored snapshot. Each
 * test sets only the facts it is about, and the rest stay empty. The same facts go through
 * deriveCampaign, through renewSnapshot, whose result is derived again as after a restart, and
 * through delayUntilRefresh, which gets the current time as an argument.
 */
import { expect, test } from 'vitest'
import { exampleOverview, exampleStatus } from '#tests/support/example-campaign.ts'
import type { CampaignSnapshot } from './campaign-snapshot.ts'
import { type CampaignFacts, delayUntilRefresh, deriveCampaign, renewSnapshot } from './campaign-state.ts'

const facts = (known: Partial<CampaignFacts>): CampaignFacts => ({
  status: null,
  referralOverview: null,
  snapshot: null,
  rosterStale: false,
  ...known,
})
const derive = (known: Partial<CampaignFacts>) => deriveCampaign(facts(known))

/**
 * Its reward of 50 and its 7 people differ from the 100 and 5 of the example overview, so a
 * product shows which source each factor came from.
 */
const SNAPSHOT: CampaignSnapshot = {
  campaignId: 'august',
  variant: 'inviter',
  endsAt: '2126-09-01T00:00:00Z',
  capReached: true,
  rewardPerInvite: 50,
  acceptedInvites: 1,
  invitableRemaining: 7,
}

test('the answers of the server select the variant of the campaign, or else the stored snapshot', () => {
  const inviter = exampleOverview()
  const formerInviter = exampleOverview({ canInvite: false, remaining: 0 })
  const paid = (usage_state?: string) => exampleStatus({ entitlement: 'paid', usage_state })
  // An active overview makes an inviter of a user who can invite or has an accepted invitation, so
  // only the row with neither gives null. A benefit still takes the dialog, while the banner keeps
  // the inviter variant. With no invitation left, the dialog drops the referral part until the
  // free credits are used up.
  const cases: [
    Partial<CampaignFacts>,
    variant: string | null,
    modal: string | null,
    withReferral: boolean,
  ][] = [
    [{}, null, null, false],
    [{ snapshot: SNAPSHOT }, 'inviter', 'inviter', false],
    [{ status: exampleStatus() }, 'free', 'free', false],
    [{ status: exampleStatus({ entitlement: 'none' }) }, null, null, false],
    [{ status: exampleStatus({ state: 'ended' }) }, null, null, false],
    [{ referralOverview: inviter }, 'inviter', 'inviter', false],
    [{ referralOverview: exampleOverview({ state: 'ended' }) }, null, null, false],
    [{ referralOverview: exampleOverview({ canInvite: false }) }, 'inviter', 'inviter', false],
    [{ referralOverview: exampleOverview({ canInvite: false, accepted: 0 }) }, null, null, false],
    [{ status: paid(), referralOverview: inviter }, 'inviter', 'paid', true],
    [{ status: paid(), referralOverview: formerInviter }, 'inviter', 'paid', false],
    [{ status: paid('cap_reached'), referralOverview: formerInviter }, 'inviter', 'paid', true],
  ]
  for (const [known, variant, modalVariant, modalIncludesReferral] of cases)
    expect(derive(known)).toMatchObject({
      variant,
      modalVariant,
      modalIncludesReferral,
      entryVisible: variant !== null,
    })
})

test('the dialog ends with the benefit that it shows, and the banner with the offer to invite people', () => {
  const both = { status: exampleStatus(), referralOverview: exampleOverview() }
  expect(derive(both)).toMatchObject({ modalEndsAt: '2126-09-01T00:00:00Z', endsAt: '2126-09-08T00:00:00Z' })
})

test('the credits to earn come from the live roster, else from the snapshot, and never from a stale count', () => {
  // The count and the reward are chosen separately: while the roster is being prepared, the
  // snapshot's 7 people meet the live reward of 100, which gives 700. A live reward of 0 counts as
  // unknown, so the usual 100 still gives 500, but the card stays off. The card also needs a live
  // reward, permission to invite and a total above 0.
  const cases: [Partial<CampaignFacts>, credits: number | null, card: boolean][] = [
    [{ referralOverview: exampleOverview() }, 500, true],
    [{ referralOverview: exampleOverview(), rosterStale: true }, null, false],
    [{ referralOverview: exampleOverview({ rosterState: 'preparing' }), snapshot: SNAPSHOT }, 700, true],
    [{ referralOverview: exampleOverview({ reward_credits_per_invite: 0 }) }, 500, false],
    [{ referralOverview: exampleOverview({ canInvite: false }) }, 500, false],
    [{ referralOverview: exampleOverview({ people: 0 }) }, 0, false],
    [{ snapshot: SNAPSHOT }, 350, false],
    [{ snapshot: { ...SNAPSHOT, invitableRemaining: undefined } }, null, false],
  ]
  for (const [known, claimableReferralCredits, modalRewardCardActive] of cases)
    expect(derive(known)).toMatchObject({ claimableReferralCredits, modalRewardCardActive })
})

test('the snapshot remembers whether the credits are used up', () => {
  const status = exampleStatus({ entitlement: 'paid', usage_state: 'cap_reached', usage_limit: 5000 })
  const snapshot = renewSnapshot(facts({ status }), { status: true, overview: false })
  expect(derive({ snapshot })).toMatchObject({ capReached: true, usageLimit: 5000 })
  // Only the overview has answered here, so the used-up credits and the limit must be carried over
  // from the old snapshot.
  const renewed = renewSnapshot(facts({ referralOverview: exampleOverview(), snapshot }), {
    status: false,
    overview: true,
  })
  expect(derive({ snapshot: renewed })).toMatchObject({ capReached: true, usageLimit: 5000 })
})

test('the next refresh is due at the first deadline, and after failures with growing pauses', () => {
  const now = Date.parse('2026-08-01T00:00:00Z')
  const minutes = (count: number) => new Date(now + count * 60_000).toISOString()
  const status = (fields: Parameters<typeof exampleStatus>[0]) =>
    exampleStatus({ ends_at: minutes(90), ...fields })
  // The earliest deadline wins, and one that has passed is replaced by the retry pause. That pause
  // doubles from the second failure on: 4 failures give 1 * 2 ** 3 = 8 minutes, and 2000 overflow
  // to Infinity, which the limit of 60 brings back. An unreadable date is dropped, and a far one
  // is cut to a day.
  const cases: [Partial<CampaignFacts>, failures: number, minutes: number | null][] = [
    [{ status: status({ revalidate_at: minutes(60) }) }, 0, 60],
    [{ status: status({ revalidate_at: minutes(120) }) }, 0, 90],
    [{ status: status({ revalidate_at: minutes(-5) }) }, 0, 1],
    [{ status: status({ revalidate_at: minutes(-5) }) }, 4, 8],
    [{ status: status({ revalidate_at: minutes(-5) }) }, 2000, 60],
    [
      {
        status: status({ revalidate_at: 'soon' }),
        referralOverview: exampleOverview({ ends_at: minutes(30) }),
      },
      0,
      30,
    ],
    [{ status: exampleStatus() }, 0, 24 * 60],
    [{ status: status({ state: 'ended', revalidate_at: minutes(60) }) }, 0, null],
    [{}, 1, 1],
    [{ referralOverview: exampleOverview() }, 3, 4],
  ]
  // A null must stay null, since multiplying it would give 0, an immediate refresh.
  for (const [known, failures, expected] of cases)
    expect(delayUntilRefresh(facts(known), failures, now)).toBe(expected && expected * 60_000)
})
