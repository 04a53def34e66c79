/*
 * Checks the permission gate for colleagues' calendars against a simulated backend that the test
 * answers by hand. `seen` reads the three flags and, through `useCalendarCollabFeature`, also
 * makes the gate ask. The questions are kept in order, so each can be answered or refused by its
 * index, even after its user has signed out.
 */
import { beforeEach, expect, test } from 'vitest'
import { holdUserInfo } from '#tests/support/page/held-user-info.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { isCalendarCollabVisible, useCalendarCollabFeature } from './collaboration-gate.ts'

beforeEach(() => {
  localStorage.clear()
  restartStores()
})

const openBackend = () => {
  const backend = holdUserInfo()
  return {
    ...backend,
    answer: (index: number, view: unknown, share: unknown) =>
      backend.answer(index, { calendarCollabViewEnabled: view, calendarCollabShareEnabled: share }),
  }
}

const seen = () => {
  const { loaded, showCollabView, showCollabShare } = useCalendarCollabFeature()
  return [loaded.value, showCollabView.value, showCollabShare.value]
}

test('each user has the permissions that the backend grants them, not those of the previous user', async () => {
  const backend = openBackend()
  // Reading the visibility alone asks nothing. The two calls of `seen` below share one question.
  expect([isCalendarCollabVisible(), backend.questions.length]).toEqual([false, 0])
  expect([seen(), seen()]).toEqual([
    [false, false, false],
    [false, false, false],
  ])
  await expect.poll(() => backend.questions).toHaveLength(1)

  backend.signOut()
  seen()
  await expect.poll(() => backend.questions).toHaveLength(2)
  // The first user's late answer must not count for the second. The text 'true' is no grant
  // either, as the gate compares with the boolean.
  backend.answer(0, true, true)
  backend.answer(1, 'true', true)
  await expect.poll(seen).toEqual([true, false, true])

  backend.signOut()
  expect(seen()).toEqual([false, false, false])
  await expect.poll(() => backend.questions).toHaveLength(3)
  // A failed request also ends the loading, but grants nothing.
  backend.questions[2]?.reject(new Error('No network'))
  await expect.poll(seen).toEqual([true, false, false])
})

test('switching colleagues off does not affect sharing, and is kept after a sign-out and a restart', async () => {
  const backend = openBackend()
  const { viewEnabled } = useCalendarCollabFeature()
  await expect.poll(() => backend.questions).toHaveLength(1)
  backend.answer(0, true, true)
  await expect.poll(seen).toEqual([true, true, true])
  viewEnabled.value = false
  expect([seen(), isCalendarCollabVisible()]).toEqual([[true, false, true], false])

  backend.signOut()
  // The restarted store has to read the switch from storage again.
  restartStores()
  const restarted = useCalendarCollabFeature()
  await expect.poll(() => backend.questions).toHaveLength(2)
  backend.answer(1, true, true)
  await expect.poll(seen).toEqual([true, false, true])
  restarted.viewEnabled.value = true
  expect(isCalendarCollabVisible()).toBe(true)
})
