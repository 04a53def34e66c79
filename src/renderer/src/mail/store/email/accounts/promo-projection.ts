// Marks the accounts that sign with the promotional line. The settings of the promotion decide, not the roster.

import type { Account } from '#shared/types/account.ts'
import type { EmailContext } from '../context.ts'

type Roster = readonly Account[]
type PromoSettings = Readonly<{ enabled: boolean; deniedAccountIds: ReadonlySet<string> }>

export const promoProjection = ({ user, roster }: EmailContext) => {
  const promo = user.state<{ settings: PromoSettings | null }>(() => ({ settings: null }))

  /** Until the settings are known, an account that arrives without the flag keeps its former one. */
  const promoFlagOf = ({ id, promoSignatureEnabled }: Account): boolean | undefined =>
    promo.settings
      ? promo.settings.enabled && !promo.settings.deniedAccountIds.has(id)
      : (promoSignatureEnabled ?? roster.accounts.find(stored => stored.id === id)?.promoSignatureEnabled)

  const reconcilePromoProjection = (accounts: Roster): Roster =>
    accounts.map(account => {
      const flag = promoFlagOf(account)
      return flag === undefined || flag === account.promoSignatureEnabled
        ? account
        : { ...account, promoSignatureEnabled: flag }
    })

  return {
    reconcilePromoProjection,
    /** Applies the settings to the present roster and every later one. */
    applyPromoSignatureSettings(enabled: boolean, deniedAccountIds: Iterable<string>): void {
      promo.settings = { enabled, deniedAccountIds: new Set(deniedAccountIds) }
      roster.accounts = reconcilePromoProjection(roster.accounts)
    },
  }
}
