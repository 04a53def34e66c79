// Whether the signed-in user works on the product. Features for such users only are off until that is known.

import { defineStore } from 'pinia'
import { toRefs } from 'vue'
import { callMainPlain, listenToMain } from './bridge.ts'
import { loadDogfoodPrefs } from './preferences/dogfood-preferences.ts'
import { useUserScope } from './user-scope.ts'

export const useInternalUser = defineStore('internalUser', () => {
  const user = useUserScope()
  const state = user.state(() => ({ isDogfood: false, dogfoodLoaded: false }))

  const load = async (): Promise<void> => {
    const isLatest = user.fenceLatest('info')
    const [answer] = await Promise.all([
      callMainPlain(main => main.userCenter?.getInfo()),
      // Each of these features also has a switch.
      loadDogfoodPrefs(),
    ])
    if (!isLatest()) return
    state.isDogfood = answer.success && answer.data?.isDogfood === true
    state.dogfoodLoaded = true
  }
  void load()
  // After every sign-in. When the application has started without a network, that can be late.
  listenToMain(main => main.userCenter?.onInfoArrived(() => void load()))

  return { ...toRefs(state), load }
})
