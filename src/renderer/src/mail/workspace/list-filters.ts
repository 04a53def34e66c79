// Filters the list by read state or attachments, by the flag, and by category. The first two exclude each other.

import { computed, watch } from 'vue'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import type { InboxCategory, ListFilter } from '../store/email/state.ts'
import type { WorkspaceContext } from './workspace-context.ts'

export const createListFilters = ({ store }: WorkspaceContext) => {
  const readScope = () => (store.activeAccountId ? 'single' : 'aggregate')
  const trackFlagged = (enabled: boolean) =>
    track('mail_filter_flagged_toggled', { enabled, scope: readScope() })
  const trackFilter = (filter: ListFilter, active: boolean): void => {
    if (filter === 'unread') track('mail_filter_unread_toggled', { enabled: active, scope: readScope() })
    else if (filter !== 'all') track('search_filter_toggled', { filter, active, surface: 'mail_list' })
  }

  /** Empty where the view has no tabs, or only one: on IMAP "Primary" lists what "All" does. */
  const categoryTabs = computed((): readonly InboxCategory[] =>
    appPreferences.unifiedCategoriesLoaded && store.categoryTabs.length > 1
      ? ['all', ...store.categoryTabs]
      : [],
  )

  // Counts the chosen tab again when the inbox is counted, and when mail may have moved to another tab.
  watch(
    [() => store.inboxUnreadByAccount, () => store.listReloadCount],
    () => void store.refreshCategoryUnread(),
  )

  return {
    categoryTabs,

    /** Removes all filters. Call it before a folder is opened from a toast, so that the mail in question is listed. */
    dropListFilters(): void {
      store.activeFilter = 'all'
      store.filterFlagged = false
      store.listSearchTerm = ''
    },

    onFilterChange(filter: ListFilter, origin: 'user' | 'auto' = 'user'): void {
      const previous = store.activeFilter
      if (filter === previous) return
      const endsFlagged = filter !== 'all' && store.filterFlagged
      if (endsFlagged) store.filterFlagged = false
      store.activeFilter = filter
      if (origin === 'auto') return
      if (endsFlagged) trackFlagged(false)
      trackFilter(previous, false)
      trackFilter(filter, true)
    },

    onFlaggedFilterChange(enabled: boolean): void {
      if (enabled === store.filterFlagged) return
      if (enabled) {
        trackFilter(store.activeFilter, false)
        store.activeFilter = 'all'
      }
      store.filterFlagged = enabled
      trackFlagged(enabled)
    },

    onCategoryChange(category: InboxCategory): void {
      if (category === store.activeCategory || !categoryTabs.value.includes(category)) return
      store.activeCategory = category
      const provider = nameCategoryProvider(store.activeAccountId)
      track('mail_category_selected', { category, scope: readScope(), provider })
    },
  }
}

const nameCategoryProvider = (accountId: string | null): string => {
  if (!accountId) return 'mixed'
  return providerKindFromAccountId(accountId) === 'outlook' ? 'outlook' : 'google'
}
