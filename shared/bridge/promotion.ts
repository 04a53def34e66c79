import type { AugustPromotionStatus } from '#shared/types/promotion.ts'
import { operation } from './table.ts'

/** The user's place in the campaign that makes the assistant free for a time. */
export const promotionTable = {
  getVedovudAugustStatus: operation<[], AugustPromotionStatus>(),
} as const
