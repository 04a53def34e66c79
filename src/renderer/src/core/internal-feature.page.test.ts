/*
 * Follows one internal feature from a user who may not have it to one who may. `isEnabled` needs
 * both the user's status and the switch, while the switch itself can be read by anyone.
 */
import { expect, test } from 'vitest'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { useInternalFeature } from './internal-feature.ts'
import { useInternalUser } from './internal-user.ts'

test('only an internal user gets the feature and can switch it on, and anybody can switch it off', async () => {
  const stored: boolean[] = []
  // `getInfo` reads this variable on each call, so changing it takes effect with the next
  // `onInfoArrived`.
  let isDogfood = false
  const { push } = openPageBridge({
    userCenter: { getInfo: () => ({ isDogfood }) as UserCenterInfo },
    config: {
      getDogfoodPrefs: () => ({}),
      // `push` returns the new length, so this records the value and also answers true.
      setDogfoodPref: (_key, isOn) => stored.push(isOn) > 0,
    },
  })
  restartStores()
  const { isEnabled, preference } = useInternalFeature('vedovud-email-automations-enabled')
  const user = useInternalUser()
  await expect.poll(() => user.dogfoodLoaded).toBe(true)
  // It is on until somebody switches it off.
  expect([isEnabled.value, preference.value]).toEqual([false, true])
  preference.value = false
  await expect.poll(() => preference.value).toBe(false)
  // Ignored, because the user is not internal: `stored` gains no entry.
  preference.value = true
  expect(stored).toEqual([false])

  isDogfood = true
  push('userCenter', 'onInfoArrived', undefined)
  await expect.poll(() => user.isDogfood).toBe(true)
  // The status alone is not enough, since the switch is still off from before.
  expect(isEnabled.value).toBe(false)
  preference.value = true
  await expect.poll(() => isEnabled.value).toBe(true)
  expect(stored).toEqual([false, true])
})
