// Divides a selection into batches, and combines their answers into one for the screen.

import { textOf } from '#shared/outside-values.ts'
import { recordOf, wireList } from '#shared/read-fields.ts'
import { sumOf } from '#shared/sum-of.ts'
import {
  REFERRAL_MAX_RECIPIENTS_PER_BATCH,
  type ReferralReward,
  type ReferralSendAnswer,
} from '#shared/types/referral.ts'
import { isCount, MAX_GENERATION_ID_LENGTH } from './answer-checks.ts'
import { invalidRequest, invalidResponse } from './referral-error.ts'

/** The body of the request. */
export type SendBatch = Readonly<{
  client_batch_id: string
  generation_id: string
  recipient_ids: readonly string[]
  locale?: string
}>

/**
 * The id given by the caller is kept beside the batches, because the combined answer of several
 * batches is reported under it.
 */
type SendPlan = Readonly<{ clientBatchId: string; batches: readonly SendBatch[] }>

const MAX_CLIENT_BATCH_ID_LENGTH = 128

const trimmed = (value: unknown): string => textOf(value).trim()

/** Returns the same batches with the same ids for the same request, so that a repetition invites nobody twice. */
export const planSend = (request: unknown): SendPlan => {
  const asked = recordOf(request)
  const clientBatchId = trimmed(asked.client_batch_id)
  const generationId = trimmed(asked.generation_id)
  // Trimming comes before the checks, so 'a' and 'a ' count as a duplicate, and a blank id refuses
  // the whole request instead of being left out.
  const recipientIds = wireList(asked.recipient_ids).map(trimmed)
  // Only a missing or null size gets the default; 0 stays and fails the range check.
  const size = asked.max_recipients_per_batch ?? REFERRAL_MAX_RECIPIENTS_PER_BATCH
  const locale = trimmed(asked.locale)
  const isValid =
    isCount(clientBatchId.length, 1, MAX_CLIENT_BATCH_ID_LENGTH) &&
    isCount(generationId.length, 1, MAX_GENERATION_ID_LENGTH) &&
    recipientIds.length > 0 &&
    !recipientIds.includes('') &&
    new Set(recipientIds).size === recipientIds.length &&
    isCount(size, 1, REFERRAL_MAX_RECIPIENTS_PER_BATCH)
  if (!isValid) throw invalidRequest('A valid invitation selection is required.')

  // Five recipients with a size of 2 give ceil(2.5) = 3 batches of 2, 2 and 1, named 'x-0', 'x-1'
  // and 'x-2' for the id 'x'. A single batch keeps the plain id.
  const count = Math.ceil(recipientIds.length / size)
  const batches = Array.from({ length: count }, (_, index) => ({
    client_batch_id: count > 1 ? `${clientBatchId}-${index}` : clientBatchId,
    generation_id: generationId,
    recipient_ids: recipientIds.slice(index * size, (index + 1) * size),
    ...(locale && { locale }),
  }))
  return { clientBatchId, batches }
}

export const aggregateSendResponses = (
  answers: readonly ReferralSendAnswer[],
  { clientBatchId, batches }: SendPlan,
): ReferralSendAnswer => {
  // Answers come in sending order, so the last one has the newest quota and settlement. A batch
  // without an answer is missing from the counts.
  const last = answers.at(-1)
  if (!last) throw invalidResponse('Referral send returned no batch response.', 503)
  const isAccepted = answers.every(({ state }) => state === 'accepted')
  // A null reward drops out, which makes this list shorter than the answers; the combined reward
  // is then null instead of a partial sum.
  const rewards = answers.flatMap(({ reward }) => reward ?? [])
  return {
    status: 0,
    api_version: 1,
    request_id: last.request_id,
    batch_id: batches.length > 1 ? clientBatchId : last.batch_id,
    state: isAccepted ? 'accepted' : 'processing',
    accepted_count: sumOf(answers.map(answer => answer.accepted_count)),
    reward: isAccepted && rewards.length === answers.length ? rewards.reduce(addRewards) : null,
    quota: last.quota,
    settlement: last.settlement,
    deliveries: answers.flatMap(({ deliveries }) => deliveries),
  }
}

/**
 * One pending part makes the whole pending, and the earlier expiry wins: 10 until day 5 and 20
 * until day 3 become 30 until day 3.
 */
const addRewards = (one: ReferralReward, other: ReferralReward): ReferralReward => ({
  state: one.state === 'pending' ? 'pending' : other.state,
  amount: one.amount + other.amount,
  accepted_count: one.accepted_count + other.accepted_count,
  expires_at: Date.parse(other.expires_at) < Date.parse(one.expires_at) ? other.expires_at : one.expires_at,
})
