// Refreshes the list when the user asks for it. It only starts syncs: their pushes bring the rows.

import { computed } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import { messageOf } from '#shared/outside-values.ts'
import { describeProviderDegraded, useProviderHealth } from '../../../provider-health.ts'
import type { accountScope } from '../accounts/account-scope.ts'
import type { EmailContext } from '../context.ts'
import type { folderStats } from '../counts/folder-stats.ts'
import type { scheduled } from '../scheduled.ts'
import type { snoozed } from '../snoozed.ts'
import { reloadAfterSyncs } from './list-load.ts'
import type { listWindow } from './list-window.ts'
import { readListView } from './view-selector.ts'

export const listRefresh = (
  store: EmailContext<
    typeof scheduled | typeof snoozed | typeof folderStats | typeof listWindow | typeof accountScope
  >,
) => {
  const { state, internal, user, roster, mail, actions } = store

  let failureToast = ''

  const notifyRefreshFailed = (aggregate: boolean): void => {
    const offline = !navigator.onLine
    // Named explicitly: the known outages can include those of an account that was removed.
    const accountIds =
      state.activeAccountId === null ? roster.accounts.map(({ id }) => id) : [state.activeAccountId]
    const providerLine = offline
      ? null
      : describeProviderDegraded(useProviderHealth().degradedFor(accountIds))
    const onlineKey = providerLine ? 'mail.providerHealth.degradedUpdatedAt' : 'mail.list.refreshFailed'
    const key = offline ? 'mail.list.refreshOffline' : onlineKey
    const text = providerLine ?? i18n.global.t(key)
    // One for each try would push out others, such as one that offers an undo.
    dismissToast(failureToast)
    failureToast = user.showToast({ tone: 'warn', text, logKey: key })
    track('mail_refresh_failed', { aggregate, offline, provider_degraded: providerLine !== null })
  }

  return {
    /** True while a sync of the viewed folder runs, no matter what has started it. */
    listRefreshing: computed(() =>
      [...internal.syncingFolders.values()].some(({ accountId, folderId }) =>
        actions.syncEventMatchesActiveView(accountId, folderId),
      ),
    ),

    async refreshList(): Promise<void> {
      if (store.isScheduledView.value) return actions.loadScheduled()
      if (store.isSnoozedView.value) return actions.loadSnoozed()
      const view = readListView(store)
      if (!view) return
      const aggregate = 'folderKey' in view
      const snapshot = store.selectorSnapshot()
      const isSameView = () =>
        aggregate
          ? snapshot.isSameUser() &&
            state.activeAccountId === null &&
            state.activeFolderKey === view.folderKey
          : store.selectorMatches(snapshot)

      // The list of degraded providers must have arrived by the time the refresh fails.
      if (navigator.onLine) useProviderHealth()
      // After a failed sync nobody knows yet whether the folder is empty, so the list counts as loading.
      const isUnknown = state.emails.length === 0 && internal.listErrorSource === 'sync'
      store.clearListError()
      const sync = async (): Promise<void> => {
        try {
          await (aggregate ? mail.kickoffAggregateSync({ ...view, force: true }) : mail.updateFolder(view))
        } catch (error) {
          if (!isSameView()) return
          store.setListError(messageOf(error), 'sync')
          notifyRefreshFailed(aggregate)
        }
      }
      await (isUnknown ? reloadAfterSyncs(store, [sync()], isSameView) : sync())
      if (aggregate ? snapshot.isSameUser() : isSameView()) void actions.refreshFolderStats()
    },
  }
}
