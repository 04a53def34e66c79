// The campaign in which the user invites other people to Vedovud.

import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { REFERRAL_MAX_RECIPIENTS_PER_BATCH } from '#shared/types/referral.ts'
import type { Answer } from '../answers.ts'
import { campaignAnswer, campaignRefusal, daysFromStart } from '../campaigns/campaign-answers.ts'
import { type Campaigns, campaignsNow } from '../campaigns/campaigns.ts'
import { CREDITS_PER_INVITE, type Referrals, referrals } from '../campaigns/referrals.ts'
import { type Endpoint, type RouteRequest, userRoute } from '../router.ts'
import type { User } from '../store/user-store.ts'

const REFERRAL_PATH = '/api/vu-zodar/referral/v1'
const SENDER_ID = 'primary'

/**
 * Query values arrive as text, so the cursor is first turned into a number. Zero, fractions and an
 * absent cursor are refused.
 */
const History = z.object({ cursor: z.coerce.number().int().positive() })
const Batch = z.object({
  client_batch_id: z.string().min(1),
  generation_id: z.string(),
  recipient_ids: z.array(z.string()).min(1).max(REFERRAL_MAX_RECIPIENTS_PER_BATCH),
})

const CALL_TO_ACTION = 'Try Vedovud'

type Campaign = Campaigns['referral']

/**
 * Hands the handler the books, the campaign and the user instead of the store, and answers 403 for
 * stores without sample before any handler runs.
 */
const referralRoute = (
  endpoint: Endpoint,
  handle: (request: RouteRequest, books: Referrals, campaign: Campaign, user: User) => Answer,
) =>
  userRoute(endpoint, (request, store) =>
    store.sample
      ? handle(request, store.of(referrals), campaignsNow(store).referral, store.user)
      : campaignRefusal(403, 'referral_unavailable', 'A local backend invites nobody'),
  )

/**
 * Builds the template, the plain text and the HTML from the same blocks, so their wording stays
 * alike. The template keeps {name} as a placeholder, while the other two greet with "there".
 */
const previewOf = ({ name }: User) => {
  const blocksFor = (salutation: string) => [
    `Hi ${salutation},`,
    'I read my mail with Vedovud now, and my inbox has never been calmer. I thought that you might like it too.',
    CALL_TO_ACTION,
    name,
  ]
  // The call to action becomes a link. Other blocks are escaped, because the last one is the
  // user's own name.
  const htmlOf = (block: string) =>
    block === CALL_TO_ACTION
      ? `<p><a href="https://vedovud.example/invited">${block}</a></p>`
      : `<p>${escapeHtml(block)}</p>`
  return {
    subject: `${name} invites you to Vedovud`,
    body_template: blocksFor('{name}').join('\n\n'),
    body_text: blocksFor('there').join('\n\n'),
    body_html: blocksFor('there').map(htmlOf).join(''),
  }
}

/**
 * Returns the first name for a greeting. Only simple names are shortened, so that nobody is greeted as "Dr.".
 */
const salutationOf = (name: string): string => /^(\p{L}+) [\p{L}'’-]+$/u.exec(name)?.[1] ?? name

/**
 * Cyrillic is tested first, so a name with both scripts gets ru-RU. Names with neither get no
 * locale.
 */
const languageOf = (name: string): string | undefined => {
  if (/\p{Script=Cyrillic}/u.test(name)) return 'ru-RU'
  return /\p{Script=Arabic}/u.test(name) ? 'ar-EG' : undefined
}

const overviewOf = (books: Referrals, { state, endsAt }: Campaign, user: User) => {
  const { candidates, generationId, quota, rosterState, settlement } = books
  // With 10 candidates and 3 invitations left, 3 are proposed, so total is 3 while eligible_total
  // stays 10. A roster that is not ready proposes nobody.
  const proposed = rosterState === 'ready' ? candidates.slice(0, quota.remaining) : []
  const recipients = proposed.map(candidate => ({
    ...candidate,
    selectable: true,
    sender_identity_id: SENDER_ID,
    salutation: salutationOf(candidate.name),
    locale: languageOf(candidate.name),
  }))
  // Reasons add up: without any quota nobody is proposed either, so both quota_exhausted and
  // no_recipients are given. A single reason is enough to set can_invite to false.
  const reasons = [
    state !== 'active' && 'campaign_inactive',
    rosterState !== 'ready' && 'roster_preparing',
    quota.remaining === 0 && 'quota_exhausted',
    recipients.length === 0 && 'no_recipients',
  ].filter(Boolean)
  return {
    campaign: {
      referral_campaign_id: 'vedovud-referral',
      state,
      ends_at: endsAt,
      reward_credits_per_invite: CREDITS_PER_INVITE,
    },
    content: {
      locale: 'en-US',
      copy_variant: 'quota_v2',
      template_version: 'sample-1',
      email_preview: previewOf(user),
    },
    access: { can_invite: reasons.length === 0, blocking_reasons: reasons },
    selection: {
      max_selected: Math.min(quota.remaining, REFERRAL_MAX_RECIPIENTS_PER_BATCH),
      default_selected: true,
    },
    roster: {
      generation_id: generationId,
      state: rosterState,
      total: recipients.length,
      eligible_total: candidates.length,
      ranking_strategy: 'balanced_correspondence_v1',
      recipients,
    },
    senders: [{ sender_identity_id: SENDER_ID, from_address: user.email, can_send: true }],
    quota,
    settlement,
  }
}

/**
 * A repeated request is recognised before the state, the roster and the quota are looked at, so it
 * gets its first answer again even if the campaign has ended since. A refused batch is not
 * remembered, so its key can be tried again.
 */
const sendBatch = (request: RouteRequest, books: Referrals, { state }: Campaign): Answer => {
  const {
    client_batch_id: key,
    generation_id: generationId,
    recipient_ids: recipientIds,
  } = request.readBody(Batch)
  if (request.headers['idempotency-key'] !== key)
    return campaignRefusal(400, 'invalid_request', 'The key is not that of the batch')
  const earlier = books.sentBatches.get(key)
  // The comparison minds the order: the recipients b, a under a key that has served a, b are a
  // conflict.
  if (earlier)
    return isDeepStrictEqual(earlier.recipientIds, recipientIds)
      ? campaignAnswer(earlier.answer)
      : campaignRefusal(409, 'idempotency_conflict', 'This key has served another batch')

  if (state !== 'active')
    return campaignRefusal(409, 'campaign_ended', 'The campaign is over', 'refresh_overview')
  const people = books.candidates.filter(candidate => recipientIds.includes(candidate.recipient_id))
  // Fewer people than ids means that an id is unknown or given twice, since the filter counts a
  // candidate once however often it is named.
  if (generationId !== books.generationId || people.length < recipientIds.length)
    return campaignRefusal(409, 'roster_stale', 'The list of people has changed', 'refresh_overview')
  if (people.length > books.quota.remaining)
    return campaignRefusal(409, 'quota_exceeded', 'Not so many invitations are left', 'refresh_overview')

  // Comes before the answer is built, so that quota and settlement are read from the books after
  // the invitations.
  books.invite(people)
  const accepted = people.length
  const answer = {
    request_id: randomUUID(),
    batch_id: randomUUID(),
    state: 'accepted',
    accepted_count: accepted,
    reward: {
      state: 'granted',
      amount: accepted * CREDITS_PER_INVITE,
      accepted_count: accepted,
      expires_at: daysFromStart(90),
    },
    quota: books.quota,
    settlement: books.settlement,
    deliveries: recipientIds.map(id => ({ recipient_id: id })),
  } as const
  // The ids are kept next to the answer, to compare them with those of a later request under the
  // same key.
  books.sentBatches.set(key, { recipientIds, answer })
  return campaignAnswer(answer)
}

export default [
  referralRoute(`GET ${REFERRAL_PATH}/overview`, (_, books, campaign, user) =>
    campaignAnswer(overviewOf(books, campaign, user)),
  ),
  referralRoute(`GET ${REFERRAL_PATH}/history`, (request, books) =>
    campaignAnswer({ request_id: randomUUID(), ...books.historyBefore(request.readQuery(History).cursor) }),
  ),
  referralRoute(`POST ${REFERRAL_PATH}/send`, sendBatch),
]
