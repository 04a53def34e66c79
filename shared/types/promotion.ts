export const PRICING_MODES = ['unlimited_100_percent_off', 'soft_cap_100_percent_off'] as const

/** The campaign's record as the backend sends it. Times are ISO texts. */
export type AugustPromotionStatus = Readonly<{
  status: 0
  api_version: 1
  campaign: Readonly<{
    campaign_id: string
    /** "active" while the campaign runs. */
    state: string
    ends_at: string
    pricing_mode: (typeof PRICING_MODES)[number]
    discount_percent: 100
    /** In credits; null for no limit. */
    usage_limit: number | null
    /** Changes with the terms, so that users are told again. */
    contract_revision?: string | number
  }>
  /** The user's own part in the campaign. Without `usage_state` the usage is not known. */
  entitlement: Readonly<{ state: string; usage_state?: string; sources?: readonly string[] }>
  /** When the backend wants to be asked again. */
  revalidate_at?: string
}>
