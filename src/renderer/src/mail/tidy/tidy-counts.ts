// Counts the unsorted mail for each choice of how far back to look.

import { computed, shallowReactive } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { TIDY_SCOPES, type TidyCounts, type TidyScope } from '#shared/mail/tidy.ts'
import type { AccountFolder } from '#shared/types/mail-lists.ts'

/** The folder of one account that is tidied. */
export type TidyTarget = AccountFolder

type Entry = Readonly<{ target: TidyTarget; counts: TidyCounts | null }>

type ScopeTotal = Readonly<{ count: number; capped: boolean }>

export const useTidyCounts = (targets: () => readonly TidyTarget[]) => {
  const state = shallowReactive({
    scope: 'week' as TidyScope,
    entries: [] as readonly Entry[],
    loading: false,
    /** True when no account could be counted. */
    error: false,
  })
  let loadedKey = ''

  /** The sum of all accounts. Null before any of them has answered. */
  const countFor = (scope: TidyScope): ScopeTotal | null => {
    const counted = state.entries.flatMap(({ counts }) => (counts ? [counts] : []))
    if (counted.length === 0) return null
    const rows = counted.flatMap(({ counts }) => counts.filter(row => row.scope === scope))
    return {
      count: rows.reduce((total, { count }) => total + count, 0),
      capped: rows.some(({ capped }) => capped),
    }
  }
  const arePartial = computed(() => state.entries.some(({ counts }) => !counts))
  /** Whether there is no mail to sort. False while that is not certain. */
  const isEmpty = (scope: TidyScope): boolean => !arePartial.value && countFor(scope)?.count === 0

  return {
    state,
    countFor,
    isEmpty,

    countLabel(scope: TidyScope): string {
      const total = countFor(scope)
      if (!total) return state.loading ? '…' : '–'
      const { count, capped } = total
      if (arePartial.value && count === 0) return '–'
      const n = i18n.global.n(count) + (arePartial.value || capped ? '+' : '')
      return i18n.global.t('mail.tidy.scopeCount', { n }, count)
    },

    /** The folders to sort. Accounts that could not be counted are left out, as they could hardly be sorted. */
    countedTargets(): readonly TidyTarget[] {
      const counted = state.entries.filter(({ counts }) => counts).map(({ target }) => target)
      return counted.length > 0 ? counted : targets()
    },

    async loadCounts(): Promise<void> {
      const asked = targets()
      if (asked.length === 0) return
      const key = keyOf(asked)
      loadedKey = key
      Object.assign(state, {
        loading: true,
        error: false,
        entries: asked.map(target => ({ target, counts: null })),
      })
      const entries = await Promise.all(
        asked.map(async ({ accountId, folderId }) => {
          const answer = await callMain(main => main.mail?.tidyCounts({ accountId, folderId }))
          return { target: { accountId, folderId }, counts: answer.success ? answer.data : null }
        }),
      )
      if (key !== loadedKey) return
      Object.assign(state, { loading: false, error: entries.every(({ counts }) => !counts), entries })
      if (isEmpty(state.scope)) state.scope = TIDY_SCOPES.find(scope => !isEmpty(scope)) ?? 'week'
    },
  }
}

export const keyOf = (targets: readonly TidyTarget[]): string => JSON.stringify(targets)
