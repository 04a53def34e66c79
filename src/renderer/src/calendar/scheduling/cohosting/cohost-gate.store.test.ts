/*
 * Checks that the co-host gate shares one question to the backend per sign-in and starts afresh
 * after a sign-out. The test holds each question open and answers it by index, so it decides
 * whether an answer comes before or after the sign-out.
 */
import { expect, test } from 'vitest'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { openBookingLinks } from '#tests/support/store/open-booking-links.ts'
import { cohostV2Gate } from './cohost-gate.ts'

test('the backend is asked once for each user, and a late answer is not used for the next one', async () => {
  const questions: PromiseWithResolvers<UserCenterInfo | null>[] = []
  const { signOut } = await openBookingLinks(() => {
    const question = Promise.withResolvers<UserCenterInfo | null>()
    questions.push(question)
    return question.promise
  })
  const answer = (index: number, schedulingCohostV2Enabled: unknown): void =>
    questions[index]?.resolve({ schedulingCohostV2Enabled } as UserCenterInfo)

  const gate = cohostV2Gate()
  const late = gate.resolved()
  // A second gate during the open question joins it instead of asking again.
  cohostV2Gate()
  await expect.poll(() => questions).toHaveLength(1)
  signOut()
  answer(0, true)
  // The earlier caller still gets its answer, but the state, which now belongs to the next user,
  // stays unknown.
  expect([await late, gate.state.value]).toEqual([true, 'unknown'])

  const next = cohostV2Gate().resolved()
  await expect.poll(() => questions).toHaveLength(2)
  // The text "true" is not the boolean true, so the gate goes off.
  answer(1, 'true')
  expect([await next, gate.state.value]).toEqual([false, 'off'])

  signOut()
  const last = cohostV2Gate().resolved()
  await expect.poll(() => questions).toHaveLength(3)
  answer(2, true)
  expect([await last, gate.state.value]).toEqual([true, 'on'])
})
