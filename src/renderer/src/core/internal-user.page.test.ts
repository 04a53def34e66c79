/*
 * Checks that the internal status starts as unknown, follows each sign-in and is dropped at
 * logout. Answers arrive asynchronously, so the test polls for them but expects the reset at once.
 */
import { expect, test } from 'vitest'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { useInternalUser } from './internal-user.ts'

test('only an internal user counts as one, also when the answer for the previous user comes late', async () => {
  let info: UserCenterInfo | null = null
  const { push } = openPageBridge({
    userCenter: { getInfo: () => info },
    config: { getDogfoodPrefs: () => ({}) },
  })
  restartStores()
  const user = useInternalUser()
  const signIn = (isDogfood: boolean) => {
    info = { isDogfood } as UserCenterInfo
    push('userCenter', 'onInfoArrived', undefined)
  }
  expect(user).toMatchObject({ isDogfood: false, dogfoodLoaded: false })
  await expect.poll(() => user.dogfoodLoaded).toBe(true)
  expect(user.isDogfood).toBe(false)
  signIn(true)
  await expect.poll(() => user.isDogfood).toBe(true)

  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  expect(user).toMatchObject({ isDogfood: false, dogfoodLoaded: false })
  // This user leaves before the answer is awaited. The fence in `load` must discard that late
  // `true`, or it would be applied to the next user, who is not internal.
  signIn(true)
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  signIn(false)
  await expect.poll(() => user.dogfoodLoaded).toBe(true)
  expect(user.isDogfood).toBe(false)
})
