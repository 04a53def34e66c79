/*
 * Follows the forwarding flag through one session: shared requests, a sign-out with a request
 * still open, and a late arrival of the user's data. The backend's questions are numbered in the
 * order they arrive, and each is answered by its index, so the steps depend on each other.
 */
import { expect, test } from 'vitest'
import { holdUserInfo } from '#tests/support/page/held-user-info.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { refreshCalendarForwardInPlace, useCalendarForwardInPlace } from './forward-in-place.ts'

test('one request serves all callers, its answer is not used for the next user, and a late one still counts', async () => {
  restartStores()
  const backend = holdUserInfo()
  const answer = (index: number, calendarForwardInPlaceEnabled: unknown) =>
    backend.answer(index, { calendarForwardInPlaceEnabled })

  const { enabled } = useCalendarForwardInPlace()
  const refreshes = [refreshCalendarForwardInPlace(), refreshCalendarForwardInPlace()]
  expect(enabled.value).toBe(false)
  await expect.poll(() => backend.questions).toHaveLength(1)
  answer(0, true)
  expect(await Promise.all(refreshes)).toEqual([true, true])
  expect(enabled.value).toBe(true)

  // The first answer has cleared the shared request, so this asks anew.
  const late = refreshCalendarForwardInPlace()
  await expect.poll(() => backend.questions).toHaveLength(2)
  backend.signOut()
  expect(enabled.value).toBe(false)
  const next = refreshCalendarForwardInPlace()
  await expect.poll(() => backend.questions).toHaveLength(3)
  // Answers the question of the user who has signed out; it must not switch the flag on for the
  // next one.
  answer(1, true)
  expect(await late).toBe(false)
  expect(enabled.value).toBe(false)
  // Only the boolean true counts, not the text.
  answer(2, 'true')
  expect(await next).toBe(false)

  // This happens after a start without a network.
  backend.push('userCenter', 'onInfoArrived', undefined)
  await expect.poll(() => backend.questions).toHaveLength(4)
  answer(3, true)
  await expect.poll(() => enabled.value).toBe(true)
})
