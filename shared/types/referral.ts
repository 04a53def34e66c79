// The backend's own records of invitations, which reach the windows unchanged. Times are ISO texts.

export const REFERRAL_MAX_RECIPIENTS_PER_BATCH = 100

type Versioned = Readonly<{ status: 0; api_version: 1 }>

export type ReferralQuota = Readonly<{
  scope: 'inviter_lifetime'
  limit: number
  used: number
  remaining: number
}>

export type SettlementPerson = Readonly<{
  recipient_id: string
  name: string
  email: string
  accepted_at: string
}>

export type ReferralSettlement = Readonly<{
  state: 'never_sent' | 'partial' | 'exhausted'
  accepted_invites: number
  earned_credits: number
  /** The latest people first. All of them when there is no limit. */
  invited_people: readonly SettlementPerson[]
  invited_people_limit?: number
  /** Absent without a limit, null when nobody was left out. */
  invited_people_next_cursor?: string | null
}>

export type ReferralRecipient = Readonly<{
  recipient_id: string
  name: string
  email: string
  selectable: boolean
  sender_identity_id?: string
  salutation?: string
  locale?: string
}>

export type ReferralOverview = Versioned &
  Readonly<{
    campaign: Readonly<{
      referral_campaign_id: string
      state: string
      ends_at: string
      reward_credits_per_invite?: number
    }>
    content: Readonly<{
      locale: string
      template_version: string
      /** Names the wording of the invitation, where several are tried. */
      copy_variant?: string
      email_preview?: Readonly<{
        subject: string
        body_template: string
        body_text?: string
        body_html?: string
      }>
    }>
    access: Readonly<{ can_invite: boolean; blocking_reasons: readonly string[] }>
    selection: Readonly<{ max_selected: number; default_selected: boolean }>
    roster: Readonly<{
      /** Identifies the roster. A send names the one from which its recipients were chosen. */
      generation_id: string
      /** "ready", "preparing" or another state. */
      state: string
      total: number
      eligible_total: number
      ranking_strategy: 'balanced_correspondence_v1'
      recipients: readonly ReferralRecipient[]
    }>
    senders?: readonly Readonly<{ sender_identity_id: string; from_address: string; can_send: boolean }>[]
    quota: ReferralQuota
    settlement: ReferralSettlement
  }>

export type ReferralHistoryPage = Versioned &
  Readonly<{ request_id: string; items: readonly SettlementPerson[]; next_cursor: string | null }>

export type ReferralSendRequest = Readonly<{
  /** The same for every repeat of one send. */
  client_batch_id: string
  generation_id: string
  recipient_ids: readonly string[]
  locale?: string
  max_recipients_per_batch?: number
}>

export type ReferralReward = Readonly<{
  state: 'pending' | 'granted'
  amount: number
  accepted_count: number
  expires_at: string
}>

export type ReferralSendAnswer = Versioned &
  Readonly<{
    request_id: string
    batch_id: string
    state: 'processing' | 'accepted'
    accepted_count: number
    reward: ReferralReward | null
    quota: ReferralQuota
    settlement: ReferralSettlement
    deliveries: readonly Readonly<{ recipient_id: string }>[]
  }>
