// Who is signed in, with plan and credits. The settings keep it between two openings and read it anew at each.

import { shallowRef } from 'vue'
import { callMainPlain } from '#renderer/core/bridge.ts'
import type { CreditSummary } from '#shared/types/session.ts'
import { useIdentity } from '../composables/identity.ts'

export const useOwnIdentity = () => {
  const { refresh, ...identity } = useIdentity()
  const credits = shallowRef<CreditSummary | null>(null)
  return {
    ...identity,
    credits,
    /** What cannot be read now stays as it is. */
    refreshIdentity(): void {
      refresh()
      void callMainPlain(main => main.userCenter?.getCredits()).then(answer => {
        if (answer.success && answer.data) credits.value = answer.data
      })
    },
  }
}

export type OwnIdentity = ReturnType<typeof useOwnIdentity>
