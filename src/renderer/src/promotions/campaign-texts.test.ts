/*
 * Checks which text keys the dialog and the banner choose for a given state. Both tests work
 * alike: each row of a table is laid over a base state, passed to the function under test, and
 * compared with the keys in that row. The banner test also checks the content state that is
 * stamped on the texts for telemetry.
 */
import { expect, test } from 'vitest'
import { bannerTexts } from './banner-texts.ts'
import { benefitTexts } from './benefit-texts.ts'

/**
 * Left out of the tables and put in front of each expected key when comparing. An expected null
 * stays null, because the prefix is joined with `&&`.
 */
const KEYS = 'promotion.august.'

test('the texts of the dialog depend on the variant, the used credits and the offer to invite people', () => {
  // The plain dialog of a paid user. A row names what differs from it, so `{}` tests this state
  // itself.
  const base = {
    variant: 'paid',
    capReached: false,
    includesReferral: false,
    inviterAvailable: false,
    rewardCard: false,
  } as const
  const capped = { capReached: true }
  // Sets both flags, since the offer and the possibility to invite are separate inputs. The last
  // row turns `inviterAvailable` off again after spreading this, and then expects the button for
  // the referral history.
  const offer = { includesReferral: true, inviterAvailable: true }
  // With the card, `capInfo` moves from the line to the title. Once the credits are used up it is
  // back at the line, and the perk is gone.
  const card = { ...offer, rewardCard: true }
  // The first entry holds the changes to the base, the others the expected result. `capInfo` is a
  // plain value and not a text key, so it is compared without the prefix.
  const cases: [
    Partial<Parameters<typeof benefitTexts>[0]>,
    title: string,
    line: string,
    perk: string | null,
    button: string,
    capInfo: string | null,
  ][] = [
    [{}, 'modal.paid.title', 'modal.paid.line1', null, 'modal.paid.cta', 'line'],
    [{ variant: 'free', ...capped }, 'modal.free.title', 'modal.free.line1', null, 'modal.free.cta', 'line'],
    [
      { variant: 'inviter' },
      'referral.title',
      'referral.line1',
      'referral.friendPerk',
      'modal.inviter.cta',
      null,
    ],
    [
      { variant: 'inviter', inviterAvailable: true, rewardCard: true },
      'referral.title',
      'referral.line1',
      'referral.friendPerk',
      'banner.inviter.ctaV2',
      'title',
    ],
    [offer, 'modal.paid.title', 'modal.paid.line1', 'modal.inviter.perkTitle', 'modal.inviter.cta', 'line'],
    [
      card,
      'modal.paid.title',
      'modal.paid.line1',
      'modal.inviter.perkTitle',
      'banner.inviter.ctaV2',
      'title',
    ],
    [capped, 'capReached.modal.title', 'capReached.modal.body', null, 'capReached.modal.cta', null],
    [
      { variant: 'inviter', ...capped },
      'capReached.modal.title',
      'capReached.modal.body',
      'referral.friendPerk',
      'capReached.modal.cta',
      null,
    ],
    [
      { ...offer, ...capped },
      'capReached.inviterTitle',
      'capReached.subtitle',
      'modal.inviter.perkTitle',
      'banner.inviter.ctaV2',
      'line',
    ],
    [
      { ...card, ...capped },
      'capReached.inviterTitle',
      'capReached.subtitle',
      null,
      'banner.inviter.ctaV2',
      'line',
    ],
    [
      { ...offer, inviterAvailable: false, ...capped },
      'capReached.modal.title',
      'capReached.modal.body',
      null,
      'capReached.referralHistoryCta',
      null,
    ],
  ]
  // `toMatchObject` ignores further fields of the result, so `benefitTexts` may return more than
  // is listed here.
  for (const [benefit, title, line, perk, button, capInfo] of cases)
    expect(benefitTexts({ ...base, ...benefit })).toMatchObject({
      titleKey: KEYS + title,
      lineKey: KEYS + line,
      perkKey: perk && KEYS + perk,
      buttonKey: KEYS + button,
      capInfo,
    })
})

// The rows fix the limit at five for both numbers: a roster of 5 is mentioned and one of 4 is not,
// and 5 remaining invitations give the claimable texts while 4 do not. A known roster count also
// goes before the latched one, so 4 with a latched 7 still gives the text without a count.
test('the banner mentions people and credits only if their numbers are known and large enough', () => {
  // A count of null means that the number is not known. With the total enabled, that leads to
  // `claimable_no_count`, whereas a known roster of 4 leads to `no_count`.
  const base = {
    variant: 'inviter',
    capReached: false,
    copyVariant: 'quota_v2',
    rosterCount: null,
    latchedCount: null,
    claimableTotalEnabled: false,
    invitableRemaining: 0,
  } as const
  // Five is the smallest number in the table that brings the claimable texts. It has no effect
  // where `copyVariant` is another one, as the row with `other` shows.
  const total = { claimableTotalEnabled: true, invitableRemaining: 5 }
  const capped = { capReached: true }
  const quota = 'banner.inviter.ctaV2'
  // The content state may be left out of a row, which means that none is expected.
  const cases: [
    Partial<Parameters<typeof bannerTexts>[0]>,
    title: string,
    subtitle: string | null,
    button: string | null,
    contentState?: string,
  ][] = [
    [{ variant: 'free' }, 'banner.free.title', 'banner.free.subtitle', 'banner.free.cta'],
    [{ variant: 'paid' }, 'banner.paid.title', 'banner.paid.subtitle', null],
    [{ variant: 'free', ...capped }, 'capReached.banner.title', 'banner.free.subtitle', null],
    [{ variant: 'invitee', ...capped }, 'capReached.banner.title', 'capReached.banner.subtitle', null],
    [{ copyVariant: null }, 'referral.title', 'referral.line1', 'banner.inviter.cta'],
    [{ copyVariant: 'other', ...total }, 'referral.title', 'referral.line1', 'banner.inviter.cta'],
    [{}, 'banner.inviter.titleV2NoCount', null, quota, 'no_count'],
    [{ latchedCount: 7 }, 'banner.inviter.titleV2', null, quota, 'count'],
    [{ rosterCount: 4, latchedCount: 7, ...total }, 'banner.inviter.titleV2NoCount', null, quota, 'no_count'],
    [{ rosterCount: 5, ...total }, 'banner.inviter.titleV3', null, quota, 'claimable'],
    [{ ...total }, 'banner.inviter.titleV3NoCount', null, quota, 'claimable_no_count'],
    [{ ...total, invitableRemaining: 4 }, 'banner.inviter.titleV2NoCount', null, quota, 'no_count'],
    [
      { rosterCount: 5, ...total, ...capped },
      'banner.inviter.titleV3',
      'capReached.subtitle',
      quota,
      'claimable',
    ],
  ]
  for (const [banner, title, subtitle, button, contentState] of cases) {
    // Kept in a variable because two checks look at the same result.
    const texts = bannerTexts({ ...base, ...banner })
    expect(texts).toMatchObject({
      titleKey: KEYS + title,
      subtitleKey: subtitle && KEYS + subtitle,
      buttonKey: button && KEYS + button,
    })
    // Checked apart from the keys, with `toBe`. A row without a fifth entry demands undefined
    // here, so a stamp on the wrong banner fails the test.
    expect(texts.copyStamp.contentState).toBe(contentState)
  }
})
