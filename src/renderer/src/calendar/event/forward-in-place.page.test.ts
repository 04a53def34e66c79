import { createPinia, setActivePinia } from 'pinia'
import { expect, test } from 'vitest'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { refreshCalendarForwardInPlace, useCalendarForwardInPlace } from './forward-in-place.ts'

test('one question serves all who ask, its answer is not for the next user, and a late one still counts', async () => {
  setActivePinia(createPinia())
  const questions: PromiseWithResolvers<UserCenterInfo | null>[] = []
  const { push } = openPageBridge({
    userCenter: {
      getInfo() {
        const question = Promise.withResolvers<UserCenterInfo | null>()
        questions.push(question)
        return question.promise
      },
    },
  })
  const answer = (index: number, calendarForwardInPlaceEnabled: unknown) =>
    questions[index]?.resolve({ calendarForwardInPlaceEnabled } as UserCenterInfo)

  const { enabled } = useCalendarForwardInPlace()
  const refreshes = [refreshCalendarForwardInPlace(), refreshCalendarForwardInPlace()]
  expect(enabled.value).toBe(false)
  await expect.poll(() => questions).toHaveLength(1)
  answer(0, true)
  expect(await Promise.all(refreshes)).toEqual([true, true])
  expect(enabled.value).toBe(true)

  const late = refreshCalendarForwardInPlace()
  await expect.poll(() => questions).toHaveLength(2)
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  expect(enabled.value).toBe(false)
  const next = refreshCalendarForwardInPlace()
  await expect.poll(() => questions).toHaveLength(3)
  answer(1, true)
  expect(await late).toBe(false)
  expect(enabled.value).toBe(false)
  answer(2, 'true')
  expect(await next).toBe(false)

  // As after a start without a network.
  push('userCenter', 'onInfoArrived', undefined)
  await expect.poll(() => questions).toHaveLength(4)
  answer(3, true)
  await expect.poll(() => enabled.value).toBe(true)
})
