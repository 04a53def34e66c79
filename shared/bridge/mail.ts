import type { OauthReturn } from '#shared/types/oauth-return.ts'
import { event } from './table.ts'

/** The mailboxes of the signed-in user. */
export const mailTable = {
  onOauthReturn: event<OauthReturn>(),
  /** Which mailboxes there are, or what they may do. */
  onAccountsChanged: event(),
} as const
