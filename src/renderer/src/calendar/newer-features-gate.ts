// Whether the user has the newer features of the calendar. The backend decides; it is asked once after each sign-in,
// and until it has answered, the features stay off.

import { defineStore } from 'pinia'
import { type ComputedRef, computed } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { askUserInfoOnce } from './ask-user-info.ts'

/** For tests: switches the newer features on, whatever the backend says. */
const TEST_OVERRIDE_KEY = 'vedovud-calendar-p1-e2e'

const useGate = defineStore('calendarNewerFeatures', () => {
  const user = useUserScope()
  const gate = user.state(() => ({ enabled: false, loaded: false }))

  const open = (enabled: boolean): void => void Object.assign(gate, { enabled, loaded: true })
  const askBackend = askUserInfoOnce(user, info => open(info?.calendarP1Enabled === true))
  const ensureLoaded = (): void => {
    if (gate.loaded) return
    if (isOverridden()) open(true)
    else void askBackend()
  }

  return { gate, ensureLoaded }
})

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
  /** The backend has answered. */
  loaded: ComputedRef<boolean>
}> => {
  const { gate, ensureLoaded } = useGate()
  ensureLoaded()
  return { enabled: computed(() => gate.enabled), loaded: computed(() => gate.loaded) }
}
