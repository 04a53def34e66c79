// The categories of the inbox, which its tabs show. Gmail and Outlook sort mail into categories of their
// own. The server may add a unified one to each message; the provider's counts only where that is missing.

import { textOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { type ProviderKind, providerKindFromAccountId } from './account-ids.ts'

export const UNIFIED_CATEGORY_KEYS = ['primary', 'promotion', 'social', 'update'] as const

export type UnifiedCategory = (typeof UNIFIED_CATEGORY_KEYS)[number]

type Provider = ProviderKind | 'unknown'

/** The messages of an account that a tab shows. */
export type CategoryScope =
  | Readonly<{ kind: 'all' }>
  | Readonly<{ kind: 'none' }>
  | Readonly<{ kind: 'unified'; unified: UnifiedCategory; nativeFallbacks: readonly string[] }>
  | Readonly<{ kind: 'raw'; raw: string }>

export const isUnifiedCategoryKey = (value: unknown): value is UnifiedCategory =>
  UNIFIED_CATEGORY_KEYS.some(key => key === value)

/** Whether a list of mail can be asked for this tab. */
export const isActiveCategory = (value: unknown): value is UnifiedCategory | 'all' | 'other' =>
  value === 'all' || value === 'other' || isUnifiedCategoryKey(value)

/** Returns the provider's own category behind a tab, or null for the tab that shows everything. */
export const rawCategoryForTab = (provider: Provider, tab: string | null | undefined): string | null => {
  if (!textOf(tab) || tab === 'all') return null
  return tab === 'primary' && provider === 'outlook' ? 'focused' : textOf(tab)
}

/** Returns the unified category for one of the provider's own. */
export const unifiedFallbackCategory = (
  provider: Provider,
  rawCategory: string | null | undefined,
): UnifiedCategory | null => {
  if (provider === 'imap') return 'primary'
  if (provider === 'outlook')
    return rawCategory === 'focused' ? 'primary' : rawCategory === 'other' ? 'update' : null
  if (rawCategory === 'forum') return 'social'
  return isUnifiedCategoryKey(rawCategory) ? rawCategory : null
}

export const nativeFallbacksForUnifiedTab = (
  provider: Provider,
  tab: string | null | undefined,
): readonly string[] => {
  if (provider === 'outlook') return tab === 'primary' ? ['focused'] : tab === 'update' ? ['other'] : []
  if (tab === 'social') return ['social', 'forum']
  return isUnifiedCategoryKey(tab) ? [tab] : []
}

export const categoryScopeForProvider = (
  provider: Provider,
  tab: string | null | undefined,
  hasUnifiedCategories = false,
): CategoryScope => {
  const raw = rawCategoryForTab(provider, tab)
  if (raw === null) return { kind: 'all' }
  if (provider === 'imap') return { kind: tab === 'primary' ? 'all' : 'none' }
  if (hasUnifiedCategories && isUnifiedCategoryKey(tab))
    return { kind: 'unified', unified: tab, nativeFallbacks: nativeFallbacksForUnifiedTab(provider, tab) }
  return { kind: 'raw', raw }
}

export const categoryScopeForAccount = (
  accountId: string | null | undefined,
  tab: string | null | undefined,
  hasUnifiedCategories = false,
): CategoryScope => categoryScopeForProvider(providerKindFromAccountId(accountId), tab, hasUnifiedCategories)

/** Applies the same rule to a row as the database does to its lists. */
export const isInCategoryScope = (
  { providerCategory, unifiedCategory }: Pick<EmailRow, 'providerCategory' | 'unifiedCategory'>,
  scope: CategoryScope,
): boolean => {
  if (scope.kind === 'all' || scope.kind === 'none') return scope.kind === 'all'
  if (scope.kind === 'raw') return providerCategory === scope.raw
  return unifiedCategory
    ? unifiedCategory === scope.unified
    : scope.nativeFallbacks.some(raw => raw === providerCategory)
}
