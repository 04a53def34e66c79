// Finds the inboxes that can be tidied from the shown list, and handles the banner about the last tidy-up.

import { computed } from 'vue'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { resolveActiveFolderId, resolveFolderId } from '#shared/mail/folder-tree.ts'
import type { TidyTarget } from '../tidy/tidy-counts.ts'
import { useTidyRecap } from '../tidy/tidy-recap.ts'
import type { createListFilters } from './list-filters.ts'
import type { createViewSwitch } from './view-switch.ts'
import type { WorkspaceContext } from './workspace-context.ts'

export const createInboxTidy = ({
  store,
  actions,
}: WorkspaceContext<typeof createListFilters | typeof createViewSwitch>) => {
  const tidy = useTidyRecap()
  return {
    /** The inboxes that the view shows. Empty in any other folder. */
    tidyTargets: computed((): readonly TidyTarget[] => {
      if (!appPreferences.showOneClickTidyEffective) return []
      const { accounts, activeAccountId, activeFolderKey, activeFolderId } = store
      // Without an active account the view covers all accounts, so each one whose inbox is shown
      // gives its own target.
      const shownAccounts = activeAccountId ? accounts.filter(({ id }) => id === activeAccountId) : accounts
      return shownAccounts.flatMap(account => {
        const folderId = resolveFolderId(account, 'inbox')
        const isShown = resolveActiveFolderId(account, activeFolderKey, activeFolderId) === folderId
        // The check of folderId drops an account for which no inbox was found, even if the
        // comparison above happens to hold.
        return folderId && isShown ? [{ accountId: account.id, folderId }] : []
      })
    }),

    tidyRecap: computed(() => tidy.recap),
    isUndoingTidy: computed(() => tidy.undosRunning > 0),

    onTidyRecapOpenFolder(folderId: string): void {
      // The recap names the account to open, so without one there is nowhere to go.
      if (!folderId || !tidy.recap) return
      // Goes before the navigation, so that a leftover filter or search term does not hide the
      // tidied mail. The account comes from the recap, because another one may be active by now.
      actions.dropListFilters()
      actions.navigateToView(tidy.recap.accountId, folderId)
    },
  }
}
