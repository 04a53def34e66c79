/*
 * Tests that both gates answer no whenever the user or the setting cannot be confirmed.
 */
import { expect, test } from 'vitest'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { configureAiWriteV2Gate, isAiWriteV2Enabled, isDogfoodUser } from './gates.ts'

const user = { isDogfood: true } as UserCenterInfo

test('an internal user is looked up twice at most, and a failed look-up means no', async () => {
  const isDogfood = (first: UserCenterInfo | null, second: () => Promise<UserCenterInfo | null>) =>
    isDogfoodUser({ getUserCenterInfo: async () => first, refresh: second })
  // Rejects, so a needless second look-up would turn the first expected true into false. In the
  // last case it is the failing look-up itself.
  const never = () => Promise.reject(new Error('must not be asked'))
  expect(await isDogfood(user, never)).toBe(true)
  expect(await isDogfood({ ...user, isDogfood: false }, never)).toBe(false)
  expect(await isDogfood(null, async () => user)).toBe(true)
  expect(await isDogfood(null, async () => null)).toBe(false)
  expect(await isDogfood(null, never)).toBe(false)
})

test('the new way to write needs the setting and an internal user', async () => {
  // The gate is off until it has been configured.
  expect(await isAiWriteV2Enabled()).toBe(false)
  let isSwitchedOn = false
  let isDogfood = () => Promise.reject<boolean>(new Error('nobody knows'))
  // Both values are read through functions, so the changes below count without configuring again.
  configureAiWriteV2Gate({ readSetting: () => isSwitchedOn, isDogfood: () => isDogfood() })
  expect(await isAiWriteV2Enabled()).toBe(false)
  isSwitchedOn = true
  // The setting is on, but the failing look-up keeps the gate closed.
  expect(await isAiWriteV2Enabled()).toBe(false)
  isDogfood = async () => true
  expect(await isAiWriteV2Enabled()).toBe(true)
})
