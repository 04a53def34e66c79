// What the e-mail store adds to the roster, and what it does when the roster has been loaded.

import { onScopeDispose } from 'vue'
import type { EmailContext } from '../context.ts'
import type { counts } from '../counts/counts.ts'
import type { scheduled } from '../scheduled.ts'
import type { snoozed } from '../snoozed.ts'
import type { accountScope } from './account-scope.ts'
import type { promoProjection } from './promo-projection.ts'

export const rosterHooks = ({
  roster,
  actions,
}: EmailContext<
  typeof scheduled | typeof snoozed | typeof accountScope | typeof promoProjection | typeof counts
>) => {
  onScopeDispose(
    roster.registerRosterHooks({
      project: actions.reconcilePromoProjection,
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
    /** Always asks the main process. Never rejects. */
    loadAccounts: (): Promise<void> => (roster.accountsInitialized ? roster.load() : roster.ensureLoaded()),
  }
}
