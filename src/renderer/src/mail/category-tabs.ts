// Decides which category tabs an inbox has, apart from "all".

import { type ProviderKind, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { categoryScopeForProvider } from '#shared/mail/categories.ts'

const CATEGORY_TABS = ['primary', 'social', 'promotion', 'update', 'other'] as const

export type CategoryTab = (typeof CATEGORY_TABS)[number]

/** The tabs of one account's inbox. The joint inbox of several accounts has every tab that one of them has. */
export const listCategoryTabs = (
  accountIds: readonly string[],
  hasUnifiedCategories: boolean,
): readonly CategoryTab[] => {
  const providers = accountIds.map(providerKindFromAccountId)
  return CATEGORY_TABS.filter(tab => providers.some(provider => hasTab(provider, tab, hasUnifiedCategories)))
}

const hasTab = (
  provider: ProviderKind | 'unknown',
  tab: CategoryTab,
  hasUnifiedCategories: boolean,
): boolean => {
  if (categoryScopeForProvider(provider, tab, hasUnifiedCategories).kind === 'none') return false
  if (provider === 'outlook' && !hasUnifiedCategories) return tab === 'primary' || tab === 'other'
  return tab !== 'other'
}
