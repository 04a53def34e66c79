// Whether hosts take part by lending their calendar, or by the older invitations. The backend says so for each user; it
// is asked once after each sign-in.

import { defineStore } from 'pinia'
import { type ComputedRef, computed } from 'vue'
import { callMainPlain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'

type Gate = { state: 'unknown' | 'on' | 'off'; reading: Promise<boolean> | null }

const useGate = defineStore('calendarCohostV2', () => {
  const user = useUserScope()
  const gate = user.state((): Gate => ({ state: 'unknown', reading: null }))

  const read = async (): Promise<boolean> => {
    const isSameUser = user.fence()
    const answer = await callMainPlain(main => main.userCenter?.getInfo())
    const isEnabled = answer.success && answer.data?.schedulingCohostV2Enabled === true
    if (isSameUser()) gate.state = isEnabled ? 'on' : 'off'
    return isEnabled
  }

  const ensureLoaded = (): Promise<boolean> => {
    gate.reading ??= read()
    return gate.reading
  }
  return { gate, ensureLoaded }
})

export const cohostV2Gate = (): Readonly<{
  state: ComputedRef<Gate['state']>
  /** Waits for the answer. */
  resolved: () => Promise<boolean>
}> => {
  const { gate, ensureLoaded } = useGate()
  void ensureLoaded()
  return { state: computed(() => gate.state), resolved: ensureLoaded }
}
