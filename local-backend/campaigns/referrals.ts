// Keeps account of whom the sample user has invited to Vedovud. An invitation is only recorded: no mail is
// sent.

import { createHash } from 'node:crypto'
import type {
  ReferralQuota,
  ReferralSendAnswer,
  ReferralSettlement,
  SettlementPerson,
} from '#shared/types/referral.ts'
import { randomText } from '../http/random-text.ts'
import type { SampleContact, SampleMailbox } from '../sample/records.ts'
import type { UserStore } from '../store/user-store.ts'
import { daysFromStart } from './campaign-answers.ts'

export type Candidate = Omit<SettlementPerson, 'accepted_at'>

type SentBatch = Readonly<{
  recipientIds: readonly string[]
  answer: Omit<ReferralSendAnswer, 'status' | 'api_version'>
}>

export const CREDITS_PER_INVITE = 100
const HISTORY_PAGE_SIZE = 8

export class Referrals {
  readonly generationId = randomText()
  /** Maps an idempotency key to the invitations that were sent with it. */
  readonly sentBatches = new Map<string, SentBatch>()
  limit = 100
  /** "preparing" while the backend is still finding out whom to propose. */
  rosterState: 'ready' | 'preparing' = 'ready'
  /** People who can be invited, those who write most often first. */
  candidates: readonly Candidate[]
  /** People who were invited, the earliest first: cursors are positions in this list. */
  readonly invited: SettlementPerson[]

  /** Half of the correspondents, those who write less often, were already invited over the last weeks. */
  constructor(correspondents: readonly Candidate[]) {
    const half = Math.ceil(correspondents.length / 2)
    const earlier = correspondents.slice(half).slice(0, this.limit / 2)
    this.candidates = correspondents.slice(0, half)
    this.invited = earlier.map((person, index) => ({
      ...person,
      accepted_at: daysFromStart((index - earlier.length) / 3),
    }))
  }

  get quota(): ReferralQuota {
    const { limit, invited } = this
    return { scope: 'inviter_lifetime', limit, used: invited.length, remaining: limit - invited.length }
  }

  get settlement(): ReferralSettlement {
    const accepted = this.invited.length
    const { items, next_cursor: cursor } = this.historyBefore(accepted)
    const stateOnceSent = this.quota.remaining === 0 ? 'exhausted' : 'partial'
    return {
      state: accepted === 0 ? 'never_sent' : stateOnceSent,
      accepted_invites: accepted,
      earned_credits: accepted * CREDITS_PER_INVITE,
      invited_people: items,
      invited_people_limit: HISTORY_PAGE_SIZE,
      invited_people_next_cursor: cursor,
    }
  }

  /**
   * Returns one page of the history, the latest first. The cursor is the position at which the next page
   * ends.
   */
  historyBefore(place: number) {
    const start = Math.max(0, place - HISTORY_PAGE_SIZE)
    return {
      items: this.invited.slice(start, place).reverse(),
      next_cursor: start > 0 ? String(start) : null,
    }
  }

  invite(people: readonly Candidate[]): void {
    const acceptedAt = new Date().toISOString()
    this.candidates = this.candidates.filter(candidate => !people.includes(candidate))
    this.invited.push(...people.map(person => ({ ...person, accepted_at: acceptedAt })))
  }
}

/** People who have written to the user, the most frequent first. */
const correspondentsOf = (mailboxes: readonly SampleMailbox[]): readonly Candidate[] => {
  const senders = mailboxes.flatMap(({ messages, owner }) =>
    messages.filter(({ isBulk, from }) => !isBulk && from.address !== owner.address).map(({ from }) => from),
  )
  return [...Map.groupBy(senders, ({ address }) => address).values()]
    .sort((one, other) => other.length - one.length)
    .flatMap(letters => letters.slice(0, 1).map(candidateOf))
}

const candidateOf = ({ name, address }: SampleContact): Candidate => ({
  recipient_id: createHash('sha256').update(address).digest('hex').slice(0, 16),
  name,
  email: address,
})

export const referrals = ({ sample }: UserStore): Referrals =>
  new Referrals(correspondentsOf(sample?.mailboxes() ?? []))
