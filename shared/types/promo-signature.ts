/** The line that the backend adds below signatures. What it does not report is absent, never a default. */
export type PromoSignatureSettings = Readonly<{
  enabled?: boolean | undefined
  /** Accounts that go without it while it is on. */
  disabledAccountIds?: readonly string[] | undefined
  /** The three texts of the present campaign; without a campaign there are none. */
  campaignLine?: string | undefined
  offHint?: string | undefined
  confirmLine?: string | undefined
}>

/** What a change leaves out stays as it is. */
export type PromoSignatureChange = Pick<PromoSignatureSettings, 'enabled' | 'disabledAccountIds'>
