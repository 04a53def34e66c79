// What the signed-in frame asks of a promotion that runs. A window's root provides the port; without one, no promotion
// runs.

import { type InjectionKey, inject } from 'vue'

export type CampaignPort = Readonly<{
  /** Overlapping calls become one. It may open the promotion's dialog. */
  refresh(): void
  closeDialog(): void
}>

export const CAMPAIGN_PORT_KEY: InjectionKey<CampaignPort> = Symbol('campaignPort')

export const useCampaignPort = (): CampaignPort | null => inject(CAMPAIGN_PORT_KEY, null)
