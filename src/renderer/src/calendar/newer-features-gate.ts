// Whether the user has the newer features of the calendar, as the backend says. Asked once after each sign-in; nobody
// has them until the answer is there.

import { defineStore } from 'pinia'
import { type ComputedRef, computed } from 'vue'
import { callMainPlain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'

/** Switches them on for a test, whatever the backend says. */
const TEST_OVERRIDE_KEY = 'vedovud-calendar-p1-e2e'

const useGate = defineStore('calendarNewerFeatures', () => {
  const user = useUserScope()
  const gate = user.state(() => ({ isAsked: false, enabled: false, loaded: false }))

  const ensureLoaded = async (): Promise<void> => {
    if (gate.isAsked) return
    gate.isAsked = true
    const isSameUser = user.fence()
    const enabled = isOverridden() || (await askBackend())
    if (isSameUser()) Object.assign(gate, { enabled, loaded: true })
  }

  return { gate, ensureLoaded }
})

const askBackend = async (): Promise<boolean> => {
  const answer = await callMainPlain(main => main.userCenter?.getInfo())
  return answer.success && answer.data?.calendarP1Enabled === true
}

const isOverridden = (): boolean => {
  try {
    return localStorage.getItem(TEST_OVERRIDE_KEY) === 'true'
  } catch {
    // Storage that is switched off holds no override.
    return false
  }
}

export const useCalendarP1Feature = (): Readonly<{
  enabled: ComputedRef<boolean>
  /** The answer is there. */
  loaded: ComputedRef<boolean>
}> => {
  const { gate, ensureLoaded } = useGate()
  void ensureLoaded()
  return { enabled: computed(() => gate.enabled), loaded: computed(() => gate.loaded) }
}
