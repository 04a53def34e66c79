// What the e-mail store adds to the roster, and what it does when the roster has been loaded.

import { onScopeDispose } from 'vue'
import type { Account } from '#shared/types/account.ts'
import type { EmailContext } from '../context.ts'

type Roster = readonly Account[]
type PromoSettings = Readonly<{ enabled: boolean; deniedAccountIds: ReadonlySet<string> }>

export const rosterHooks = ({
  user,
  roster,
  actions,
}: EmailContext<
  'probeScheduledVisibility' | 'probeSnoozedVisibility' | 'reconcileActiveSelection' | 'refreshLocalCounts'
>) => {
  const promo = user.state<{ settings: PromoSettings | null }>(() => ({ settings: null }))

  /** Until the settings are known, an account that comes without the flag keeps the one that it had. */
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

  onScopeDispose(
    roster.registerRosterHooks({
      project: reconcilePromoProjection,
      afterLoad(accounts, { first }) {
        actions.reconcileActiveSelection(accounts, first)
        const accountIds = accounts.map(({ id }) => id)
        actions.refreshLocalCounts(accountIds)
        void actions.probeScheduledVisibility()
        void actions.probeSnoozedVisibility({ accountIds })
      },
    }),
  )

  return {
    reconcilePromoProjection,
    /** Always asks the main process. Never rejects. */
    loadAccounts: (): Promise<void> => (roster.accountsInitialized ? roster.load() : roster.ensureLoaded()),

    /** Holds for the present roster and every later one. */
    applyPromoSignatureSettings(enabled: boolean, deniedAccountIds: Iterable<string>): void {
      promo.settings = { enabled, deniedAccountIds: new Set(deniedAccountIds) }
      roster.accounts = reconcilePromoProjection(roster.accounts)
    },
  }
}
