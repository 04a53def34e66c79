// Whether co-hosts of booking links share their calendar, or use the older invitations. The backend decides for each
// user; it is asked once after each sign-in.

import { defineStore } from 'pinia'
import { type ComputedRef, computed } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { askUserInfoOnce } from '../../ask-user-info.ts'

type GateState = 'unknown' | 'on' | 'off'

const useGate = defineStore('calendarCohostV2', () => {
  const user = useUserScope()
  const gate = user.state((): { state: GateState } => ({ state: 'unknown' }))
  const askBackend = askUserInfoOnce(user, info => {
    gate.state = isEnabled(info) ? 'on' : 'off'
  })
  return { gate, ensureLoaded: async () => isEnabled(await askBackend()) }
})

const isEnabled = (info: UserCenterInfo | null): boolean => info?.schedulingCohostV2Enabled === true

export const cohostV2Gate = (): Readonly<{
  state: ComputedRef<GateState>
  /** Resolves once the backend has answered. */
  resolved: () => Promise<boolean>
}> => {
  const { gate, ensureLoaded } = useGate()
  void ensureLoaded()
  return { state: computed(() => gate.state), resolved: ensureLoaded }
}
