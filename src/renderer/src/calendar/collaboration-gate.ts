// Whether the user may see colleagues' calendars and share their own. The backend decides; it is asked once after each
// sign-in, and until it has answered, neither is allowed.

import { defineStore } from 'pinia'
import { type ComputedRef, computed, ref, type WritableComputedRef } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { askUserInfoOnce } from './ask-user-info.ts'
import { readStoredValue, storeValue } from './stored-values.ts'

/** Stored as 1 once the user has switched colleagues' calendars off. */
const VIEW_OFF = 'colleagueViewOff'
/** For tests: a stored 1 allows both, whatever the backend says. */
const TEST_OVERRIDE = 'collabOverride'

type Grants = Readonly<{ viewGranted: boolean; shareGranted: boolean }>

const useGate = defineStore('calendarCollaboration', () => {
  const user = useUserScope()
  const gate = user.state(() => ({ loaded: false, viewGranted: false, shareGranted: false }))
  const isViewOff = ref(readStoredValue(VIEW_OFF) === 1)

  const open = (grants: Grants): void => void Object.assign(gate, grants, { loaded: true })
  const askBackend = askUserInfoOnce(user, info => open(grantsOf(info)))
  const ensureLoaded = (): void => {
    if (gate.loaded) return
    if (readStoredValue(TEST_OVERRIDE) === 1) open({ viewGranted: true, shareGranted: true })
    else void askBackend()
  }

  /** The user's own switch for colleagues' calendars. The device keeps it, also after a sign-out. */
  const viewEnabled = computed({
    get: () => !isViewOff.value,
    set(isEnabled) {
      isViewOff.value = !isEnabled
      storeValue(VIEW_OFF, isViewOff.value)
    },
  })

  return { gate, ensureLoaded, viewEnabled }
})

const grantsOf = (info: UserCenterInfo | null): Grants => ({
  viewGranted: info?.calendarCollabViewEnabled === true,
  shareGranted: info?.calendarCollabShareEnabled === true,
})

export type CalendarCollabFeature = Readonly<{
  viewGranted: ComputedRef<boolean>
  shareGranted: ComputedRef<boolean>
  /** The backend has answered. */
  loaded: ComputedRef<boolean>
  /** The user's own switch for seeing colleagues. It does not affect sharing. */
  viewEnabled: WritableComputedRef<boolean>
  showCollabView: ComputedRef<boolean>
  showCollabShare: ComputedRef<boolean>
}>

export const useCalendarCollabFeature = (): CalendarCollabFeature => {
  const store = useGate()
  const { gate } = store
  store.ensureLoaded()
  return {
    viewGranted: computed(() => gate.viewGranted),
    shareGranted: computed(() => gate.shareGranted),
    loaded: computed(() => gate.loaded),
    viewEnabled: computed({
      get: () => store.viewEnabled,
      set(isEnabled) {
        store.viewEnabled = isEnabled
      },
    }),
    showCollabView: computed(isCalendarCollabVisible),
    showCollabShare: computed(() => gate.shareGranted),
  }
}

/**
 * Whether colleagues' calendars show. It never asks the backend: false until a screen has called
 * `useCalendarCollabFeature` for this user.
 */
export const isCalendarCollabVisible = (): boolean => {
  const { gate, viewEnabled } = useGate()
  return gate.viewGranted && viewEnabled
}
