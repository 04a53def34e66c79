// Whether forwarding an event adds the new guests to the event itself instead of sending a copy. The backend decides
// for each user; until it has answered, a copy is sent.

import { defineStore } from 'pinia'
import { type ComputedRef, computed } from 'vue'
import { callMainPlain, listenToMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'

type Flag = { enabled: boolean; isAsked: boolean; reading: Promise<boolean> | null }

const useFlag = defineStore('calendarForwardInPlace', () => {
  const user = useUserScope()
  const flag = user.state((): Flag => ({ enabled: false, isAsked: false, reading: null }))

  const read = async (): Promise<boolean> => {
    const isLatest = user.fenceLatest('flag')
    const answer = await callMainPlain(main => main.userCenter?.getInfo())
    if (!isLatest()) return false
    flag.reading = null
    flag.enabled = answer.success && answer.data?.calendarForwardInPlaceEnabled === true
    return flag.enabled
  }

  const refresh = (): Promise<boolean> => {
    flag.isAsked = true
    flag.reading ??= read()
    return flag.reading
  }
  // After a start without a network, the backend answers late.
  listenToMain(main =>
    main.userCenter?.onInfoArrived(() => {
      if (flag.isAsked) flag.reading = read()
    }),
  )
  return { flag, refresh }
})

export const refreshCalendarForwardInPlace = (): Promise<boolean> => useFlag().refresh()

export const useCalendarForwardInPlace = (): Readonly<{ enabled: ComputedRef<boolean> }> => {
  const { flag, refresh } = useFlag()
  if (!flag.isAsked) void refresh()
  return { enabled: computed(() => flag.enabled) }
}
