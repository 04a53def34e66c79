// Whether the user may look up when other people have time. The backend says so; until it has, nobody may.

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
