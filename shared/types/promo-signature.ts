/** The line that the backend adds below signatures. What it does not report is absent, never a default. */
export type PromoSignatureSettings = Readonly<{
  enabled?: boolean | undefined
  /** Accounts that go without the line while it is on. */
  disabledAccountIds?: readonly string[] | undefined
  /** Texts of the present campaign, with `offHint` and `confirmLine`. Absent without a campaign. */
  campaignLine?: string | undefined
  offHint?: string | undefined
  confirmLine?: string | undefined
}>

/** Fields that are left out stay as they are. */
export type PromoSignatureChange = Pick<PromoSignatureSettings, 'enabled' | 'disabledAccountIds'>
