// Remembers the chosen tab of each inbox, and counts its unread mail.

import { computed, watch } from 'vue'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { isActiveCategory } from '#shared/mail/categories.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'
import { listCategoryTabs } from '../../../category-tabs.ts'
import type { EmailContext } from '../context.ts'
import type { InboxCategory } from '../state.ts'
import type { accountScope } from './account-scope.ts'
import { readStoredChoice, storeChoice } from './stored-choices.ts'

export const categories = (store: EmailContext<typeof accountScope>) => {
  const { state, internal, user, roster, mail, category, categoryScope, actions } = store

  watch(
    () => roster.userId,
    userId => {
      internal.inboxCategories = parseCategories(readStoredChoice('inboxCategories', userId))
    },
    // Synchronous, so that it runs before the first list of that user is read.
    { immediate: true, flush: 'sync' },
  )

  // A search starts in the tab "all": the chosen tab would hide what it has found in the others.
  watch(
    () => state.listSearchTerm,
    () => {
      internal.searchCategory = 'all'
    },
    { flush: 'sync' },
  )

  // Cleared at once: the old number would show on the next tab until that one has been counted.
  watch(
    [categoryScope, category],
    () => {
      state.categoryUnread = null
    },
    { flush: 'sync' },
  )

  const chooseCategory = (chosen: InboxCategory): void => {
    if (!categoryScope.value || !store.isCategoryAvailable(chosen)) return
    if (store.listSearchParam()) {
      internal.searchCategory = chosen
      return
    }
    internal.inboxCategories = new Map(internal.inboxCategories).set(categoryScope.value, chosen)
    storeChoice('inboxCategories', roster.userId, Object.fromEntries(internal.inboxCategories))
  }

  const countUnread = async (folder: AccountFolder, tab: InboxCategory): Promise<number | null> => {
    const page = await mail
      .listFromCache({ ...folder, limit: 1, filterUnread: true, category: tab })
      .catch(() => null)
    return page?.total ?? null
  }

  const countUnreadOfAll = async (folders: readonly AccountFolder[], tab: InboxCategory): Promise<number> => {
    const withTab = folders.filter(({ accountId }) =>
      listCategoryTabs([accountId], appPreferences.unifiedCategoriesEnabled).some(own => own === tab),
    )
    const totals = await Promise.all(withTab.map(folder => countUnread(folder, tab)))
    return totals.reduce<number>((sum, total) => sum + (total ?? 0), 0)
  }

  const refreshCategoryUnread = async (): Promise<void> => {
    const isLatest = user.fenceLatest('categoryUnread')
    const [scope, tab] = [categoryScope.value, category.value]
    if (tab === 'all') return
    const target = actions.activeViewListTarget()
    if (!target) return
    const unread = await (target.kind === 'single'
      ? countUnread({ accountId: target.accountId, folderId: target.folderId }, tab)
      : countUnreadOfAll(target.scope, tab))
    const isCurrent = isLatest() && categoryScope.value === scope && category.value === tab
    if (isCurrent && typeof unread === 'number') state.categoryUnread = unread
  }

  return {
    /** The tab that the inbox shows. Setting a tab that the view does not have changes nothing. */
    activeCategory: computed({ get: () => category.value, set: chooseCategory }),
    categoryTabs: store.categoryTabs,
    refreshCategoryUnread,
  }
}

const parseCategories = (stored: unknown): ReadonlyMap<string, InboxCategory> =>
  new Map(
    Object.entries(recordOf(stored)).filter((entry): entry is [string, InboxCategory] =>
      isActiveCategory(entry[1]),
    ),
  )
