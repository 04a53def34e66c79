export const PRICING_MODES = ['unlimited_100_percent_off', 'soft_cap_100_percent_off'] as const

/** The backend's own record. Times are ISO texts. */
export type AugustPromotionStatus = Readonly<{
  status: 0
  api_version: 1
  campaign: Readonly<{
    campaign_id: string
    /** "active" while it runs. */
    state: string
    ends_at: string
    pricing_mode: (typeof PRICING_MODES)[number]
    discount_percent: 100
    /** In credits; null for none. */
    usage_limit: number | null
    /** Changes when the terms do, so that users hear of them again. */
    contract_revision?: string | number
  }>
  /** The user's own standing. Without `usage_state` the usage is not known. */
  entitlement: Readonly<{ state: string; usage_state?: string; sources?: readonly string[] }>
  /** When the backend wants to be asked again. */
  revalidate_at?: string
}>
