// Turns a tab of the inbox into what the database compares for one account.

import { categoryScopeForAccount } from '#shared/mail/categories.ts'
import type { FolderPair } from '#shared/types/email.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/** Leaves out the folders of providers that have no such tab. */
export const _categorisePairs = (
  { unifiedCategoriesEnabled }: MailboxContext,
  pairs: readonly FolderPair[],
  category: string | undefined,
): readonly FolderPair[] =>
  pairs.flatMap(pair => {
    const scope = categoryScopeForAccount(pair.accountId, category, unifiedCategoriesEnabled)
    if (scope.kind === 'none') return []
    if (scope.kind === 'all') return pair
    if (scope.kind === 'raw') return { ...pair, categoryRaw: scope.raw }
    return {
      ...pair,
      categoryRaw: scope.unified,
      categoryUnified: true,
      categoryFallbackRaws: scope.nativeFallbacks,
    }
  })
