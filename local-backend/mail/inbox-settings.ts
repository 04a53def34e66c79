import { z } from 'zod'
import { keptValue } from '../store/kept.ts'

export const Categories = z.object({ enabled: z.boolean(), categories: z.array(z.string()) })

export const InboxSettings = z.object({
  promo_signature_enabled: z.boolean(),
  promo_signature_disabled_accounts: z.array(z.string()),
  unified_category_settings: Categories,
  /** Whether the agent sorts the user's mail into to-dos, and for which accounts it does not. */
  auto_sort_enabled: z.boolean(),
  triage_disabled_accounts: z.array(z.string()),
})

/** Shared by all clients of the user. */
export const inboxSettings = keptValue<z.infer<typeof InboxSettings>>('inbox-settings', {
  promo_signature_enabled: true,
  promo_signature_disabled_accounts: [],
  unified_category_settings: { enabled: false, categories: [] },
  auto_sort_enabled: true,
  triage_disabled_accounts: [],
})
