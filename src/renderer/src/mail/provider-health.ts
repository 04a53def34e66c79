// Knows the accounts whose provider has trouble at the moment, and describes that to the user.

import { defineStore } from 'pinia'
import { computed } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { getDateTimeFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { listOf } from '#shared/outside-values.ts'
import type { ProviderHealthSnapshot } from '#shared/types/mail-events.ts'
import { providerDisplayName } from './account-rules.ts'

type Degraded = ProviderHealthSnapshot['degraded']

const useProviderHealthStore = defineStore('providerHealth', () => {
  const user = useUserScope()
  const state = user.state<{ snapshot: ProviderHealthSnapshot | null; isFollowing: boolean }>(() => ({
    snapshot: null,
    isFollowing: false,
  }))

  const follow = async (): Promise<void> => {
    if (state.isFollowing) return
    state.isFollowing = true
    const isSameUser = user.fence()
    user.listen(main =>
      main.mail?.onProviderHealthChanged(snapshot => {
        state.snapshot = snapshot
      }),
    )
    const answer = await callMain(main => main.mail?.getProviderHealth())
    // A push that has come meanwhile is newer than this answer.
    if (answer.success && isSameUser()) state.snapshot ??= answer.data
  }

  return { degraded: computed(() => listOf(state.snapshot?.degraded)), follow }
})

/** Starts to follow the list with a user's first call. A store that outlives users calls it again for each. */
export const useProviderHealth = () => {
  const store = useProviderHealthStore()
  void store.follow()
  return {
    degraded: computed(() => store.degraded),
    /** All entries when no accounts are named. */
    degradedFor: (accountIds?: readonly string[] | null): Degraded =>
      store.degraded.filter(({ accountId }) => accountIds?.includes(accountId) ?? true),
  }
}

/** The sentence about the first entry. Null without entries. */
export const describeProviderDegraded = ([entry]: Degraded): string | null => {
  if (!entry) return null
  const provider = providerDisplayName(entry.provider)
  if (!entry.lastOkAt) return i18n.global.t('mail.providerHealth.degradedNoTime', { provider })
  const time = getDateTimeFormat(uiLocale(), { hour: 'numeric', minute: '2-digit' }).format(entry.lastOkAt)
  return i18n.global.t('mail.providerHealth.degradedUpdatedAt', { provider, time })
}
