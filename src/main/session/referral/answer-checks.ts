// Checks the answers about invitations. The screens show credits and quotas unchanged, so an answer whose numbers do
// not add up is refused as a whole.

import { isRecord, textOf } from '#shared/outside-values.ts'
import { filledText, recordOf, type WireRecord } from '#shared/read-fields.ts'
import {
  REFERRAL_MAX_RECIPIENTS_PER_BATCH,
  type ReferralHistoryPage,
  type ReferralOverview,
  type ReferralQuota,
  type ReferralSendAnswer,
} from '#shared/types/referral.ts'

export const MAX_GENERATION_ID_LENGTH = 256
const MAX_HISTORY_CURSOR_LENGTH = 2_048

/**
 * The quota is checked before the settlement, the roster and the selection, because all three are
 * measured against its remaining invitations. With 12 of 400 used, 388 remain, so a max_selected
 * of 389 is refused. If can_invite is true, there must also be an invitation left and a preview
 * with words in it.
 */
export const isOverview = (body: unknown): body is ReferralOverview => {
  if (!isAnswer(body)) return false
  const { campaign, content, access, selection, roster, quota, settlement } = body
  if (!isRecord(campaign) || !isRecord(content) || !isRecord(access)) return false
  if (!isQuota(quota) || !isSettlement(settlement, quota)) return false
  return (
    isRoster(recordOf(roster), quota) &&
    Array.isArray(access.blocking_reasons) &&
    isCount(recordOf(selection).max_selected, 0, quota.remaining) &&
    (access.can_invite !== true || (quota.remaining > 0 && hasSendablePreview(content)))
  )
}

export const isHistoryPage = (body: unknown): body is ReferralHistoryPage =>
  isAnswer(body) &&
  typeof body.request_id === 'string' &&
  isPeople(body.items) &&
  body.items.length <= REFERRAL_MAX_RECIPIENTS_PER_BATCH &&
  (body.next_cursor === null || isHistoryCursor(body.next_cursor))

/**
 * An accepted batch must count at least one person, while one still processing may count none. A
 * reward may be null but not left out, and its count must match the accepted count.
 */
export const isSendAnswer = (body: unknown): body is ReferralSendAnswer => {
  if (!isAnswer(body)) return false
  const { state, accepted_count: acceptedCount, reward, quota, settlement } = body
  return (
    typeof body.batch_id === 'string' &&
    (state === 'processing' || state === 'accepted') &&
    isCount(acceptedCount, state === 'accepted' ? 1 : 0) &&
    (reward === null || isReward(recordOf(reward), acceptedCount)) &&
    isQuota(quota) &&
    isSettlement(settlement, quota) &&
    Array.isArray(body.deliveries)
  )
}

export const isHistoryCursor = (cursor: unknown): boolean =>
  isCount(textOf(cursor).length, 1, MAX_HISTORY_CURSOR_LENGTH)

/** Whether the value is a whole number within the bounds. */
export const isCount = (value: unknown, least: number, most = Number.MAX_SAFE_INTEGER): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= least && value <= most

const hasWords = (value: unknown): boolean => textOf(value).trim() !== ''

/**
 * Every check of a whole answer starts here, so another api_version is refused before its other
 * fields are read.
 */
const isAnswer = (body: unknown): body is WireRecord =>
  isRecord(body) && body.status === 0 && body.api_version === 1

/**
 * The bound on used keeps remaining from falling below zero. For a limit of 400 with 12 used, only
 * 388 passes as remaining.
 */
const isQuota = (quota: unknown): quota is ReferralQuota => {
  const { scope, limit, used, remaining } = recordOf(quota)
  return (
    scope === 'inviter_lifetime' && isCount(limit, 1) && isCount(used, 0, limit) && remaining === limit - used
  )
}

/**
 * Expects a quota that has already passed isQuota, since its used and remaining serve as bounds
 * here.
 */
const isSettlement = (settlement: unknown, { used, remaining }: ReferralQuota): boolean => {
  const {
    state,
    accepted_invites: accepted,
    earned_credits: credits,
    invited_people: people,
    invited_people_limit: limit,
    invited_people_next_cursor: cursor,
  } = recordOf(settlement)
  // The accepted invites may exceed the used ones but never fall short: with 12 used, 11 accepted
  // is refused.
  if (!isCount(accepted, used) || !isCount(credits, 0) || !isPeople(people)) return false
  const stateOnceSent = remaining === 0 ? 'exhausted' : 'partial'
  // No accepted invites means that used is zero too, so never_sent cannot meet an exhausted quota.
  if (state !== (accepted === 0 ? 'never_sent' : stateOnceSent)) return false
  // Without a limit the list is not paged: it must name everyone accepted, and even a null cursor
  // is refused.
  if (limit === undefined) return people.length === accepted && cursor === undefined
  // With a limit the list is a first page. A cursor is allowed only while people are left to show,
  // so 12 listed of 12 accepted must come with null.
  return (
    isCount(limit, 1) &&
    people.length <= Math.min(accepted, limit) &&
    (cursor === null || (people.length < accepted && isHistoryCursor(cursor)))
  )
}

/**
 * The name may be empty but must be text; the id and the email must be filled.
 */
const isPerson = (person: unknown): boolean => {
  const { recipient_id: id, name, email } = recordOf(person)
  return typeof name === 'string' && [id, email].every(filledText)
}

const isPeople = (people: unknown): people is readonly unknown[] =>
  Array.isArray(people) &&
  people.every(person => isPerson(person) && filledText(recordOf(person).accepted_at))

/**
 * The recipients must match total exactly, and total may not exceed the remaining invitations. The
 * eligible people may outnumber those listed. A blank generation id is tolerated until the roster
 * is ready.
 */
const isRoster = (roster: WireRecord, { remaining }: ReferralQuota): boolean => {
  const { total, recipients, generation_id: generationId } = roster
  return (
    isCount(total, 0, remaining) &&
    Array.isArray(recipients) &&
    recipients.length === total &&
    recipients.every(isPerson) &&
    isCount(roster.eligible_total, total) &&
    roster.ranking_strategy === 'balanced_correspondence_v1' &&
    typeof generationId === 'string' &&
    isCount(generationId.trim().length, roster.state === 'ready' ? 1 : 0, MAX_GENERATION_ID_LENGTH)
  )
}

const hasSendablePreview = (content: WireRecord): boolean => {
  const preview = recordOf(content.email_preview)
  return [content.template_version, preview.subject, preview.body_template].every(hasWords)
}

/**
 * The expiry only has to be a readable date, so one in the past passes. A reward for nobody is
 * refused.
 */
const isReward = (reward: WireRecord, acceptedCount: number): boolean =>
  (reward.state === 'pending' || reward.state === 'granted') &&
  isCount(reward.amount, 1) &&
  acceptedCount > 0 &&
  reward.accepted_count === acceptedCount &&
  !Number.isNaN(Date.parse(textOf(reward.expires_at)))
