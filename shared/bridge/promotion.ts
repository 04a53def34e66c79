import type { AugustPromotionStatus } from '#shared/types/promotion.ts'
import { operation } from './table.ts'

/** Where the user stands in the campaign that makes the assistant free for a time. */
export const promotionTable = {
  getVedovudAugustStatus: operation<[], AugustPromotionStatus>(),
} as const
