// Whether the user may see when other people have time. The backend decides; until it has answered, they may not.

import { defineStore } from 'pinia'
import { type ComputedRef, computed } from 'vue'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { askUserInfoOnce } from '../../ask-user-info.ts'

const useGate = defineStore('attendeeFreeBusy', () => {
  const user = useUserScope()
  const gate = user.state(() => ({ isOpen: false }))
  const askBackend = askUserInfoOnce(user, info => {
    gate.isOpen = info?.attendeeFreeBusyEnabled === true
  })
  return { gate, askBackend }
})

export const useFreeTimesGate = (): ComputedRef<boolean> => {
  const { gate, askBackend } = useGate()
  void askBackend()
  return computed(() => gate.isOpen)
}
