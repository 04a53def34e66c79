import { z } from 'zod'
import { keptValue } from '../store/kept.ts'

export const Categories = z.object({ enabled: z.boolean(), categories: z.array(z.string()) })

export const InboxSettings = z.object({
  promo_signature_enabled: z.boolean(),
  promo_signature_disabled_accounts: z.array(z.string()),
  unified_category_settings: Categories,
  /**
   * Whether the agent turns new mail into to-dos. `triage_disabled_accounts` lists the accounts that are left
   * out.
   */
  auto_sort_enabled: z.boolean(),
  triage_disabled_accounts: z.array(z.string()),
})

/** Settings that all devices of the user share. */
export const inboxSettings = keptValue<z.infer<typeof InboxSettings>>('inbox-settings', {
  promo_signature_enabled: true,
  promo_signature_disabled_accounts: [],
  unified_category_settings: { enabled: false, categories: [] },
  auto_sort_enabled: true,
  triage_disabled_accounts: [],
})
