/*
 * Runs the gate against a held backend, whose questions stay open until the test answers or
 * rejects them. That makes it possible to sign out between a question and its answer. The state is
 * read as one string, so that "loaded" and "enabled" are compared together.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { holdUserInfo } from '#tests/support/page/held-user-info.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { useCalendarP1Feature } from './newer-features-gate.ts'

/**
 * Must be the same key as in the gate, which does not export it.
 */
const OVERRIDE = 'vedovud-calendar-p1-e2e'

beforeEach(restartStores)
afterEach(() => localStorage.removeItem(OVERRIDE))

const seen = ({ enabled, loaded }: ReturnType<typeof useCalendarP1Feature>) =>
  `${loaded.value ? 'loaded' : 'waiting'} ${enabled.value ? 'on' : 'off'}`

test('the backend is asked once for each user, and a late answer is not used for the next one', async () => {
  const backend = holdUserInfo()
  const feature = useCalendarP1Feature()
  useCalendarP1Feature()
  await expect.poll(() => backend.questions).toHaveLength(1)
  expect(seen(feature)).toBe('waiting off')

  backend.signOut()
  const next = useCalendarP1Feature()
  await expect.poll(() => backend.questions).toHaveLength(2)
  backend.answer(0, { calendarP1Enabled: true })
  // The text 'true' is not the boolean, so the features stay off. Had the late answer to the first
  // user counted, the result would be "loaded on".
  backend.answer(1, { calendarP1Enabled: 'true' })
  await expect.poll(() => seen(next)).toBe('loaded off')

  backend.signOut()
  // The older result reads the same store, so it follows the sign-out and later the new user's
  // answer.
  expect(seen(feature)).toBe('waiting off')
  useCalendarP1Feature()
  await expect.poll(() => backend.questions).toHaveLength(3)
  backend.answer(2, { calendarP1Enabled: true })
  await expect.poll(() => seen(feature)).toBe('loaded on')
})

test('the features stay off until the backend can be asked, and a test can switch them on without a backend', async () => {
  const backend = holdUserInfo()
  // The override counts only as 'true'. With '1' the backend is still asked.
  localStorage.setItem(OVERRIDE, '1')
  const feature = useCalendarP1Feature()
  await expect.poll(() => backend.questions).toHaveLength(1)
  backend.questions[0]?.reject(new Error('No network'))
  await expect.poll(() => seen(feature)).toBe('loaded off')

  // The network is back.
  backend.push('userCenter', 'onInfoArrived', undefined)
  await expect.poll(() => backend.questions).toHaveLength(2)
  backend.answer(1, { calendarP1Enabled: true })
  await expect.poll(() => seen(feature)).toBe('loaded on')

  backend.signOut()
  localStorage.setItem(OVERRIDE, 'true')
  expect(seen(useCalendarP1Feature())).toBe('loaded on')
  // The override is looked up before the backend, so no third question is sent.
  expect(backend.questions).toHaveLength(2)
})
