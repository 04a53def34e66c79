import type { UnifiedCategorySettings } from '#shared/types/category-settings.ts'
import type { OauthReturn } from '#shared/types/oauth-return.ts'
import { event, operation } from './table.ts'

/** The mailboxes of the signed-in user. */
export const mailTable = {
  getUnifiedCategorySettings: operation<[], UnifiedCategorySettings>(),
  /** What is left out stays. Fails when the server does not take over `enabled`. */
  updateUnifiedCategorySettings: operation<
    [change: Partial<UnifiedCategorySettings>],
    UnifiedCategorySettings
  >(),
  onOauthReturn: event<OauthReturn>(),
  /** Which mailboxes there are, or what they may do. */
  onAccountsChanged: event(),
} as const
