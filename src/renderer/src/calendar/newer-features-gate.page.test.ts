import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { useCalendarP1Feature } from './newer-features-gate.ts'

const OVERRIDE = 'vedovud-calendar-p1-e2e'

beforeEach(() => setActivePinia(createPinia()))
afterEach(() => localStorage.removeItem(OVERRIDE))

/** Answers are held back until the test gives them. */
const openBackend = () => {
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
  return {
    questions,
    answer: (index: number, calendarP1Enabled?: unknown) =>
      questions[index]?.resolve({ calendarP1Enabled } as UserCenterInfo),
    signOut: () => push('auth', 'onLoggedOut', { reason: 'user_initiated' }),
    tellLate: () => push('userCenter', 'onInfoArrived', undefined),
  }
}

const seen = ({ enabled, loaded }: ReturnType<typeof useCalendarP1Feature>) =>
  `${loaded.value ? 'loaded' : 'waiting'} ${enabled.value ? 'on' : 'off'}`

test('the backend is asked once for each user, and a late answer is not for the next one', async () => {
  const backend = openBackend()
  const feature = useCalendarP1Feature()
  useCalendarP1Feature()
  await expect.poll(() => backend.questions).toHaveLength(1)
  expect(seen(feature)).toBe('waiting off')

  backend.signOut()
  const next = useCalendarP1Feature()
  await expect.poll(() => backend.questions).toHaveLength(2)
  backend.answer(0, true)
  backend.answer(1, 'true')
  await expect.poll(() => seen(next)).toBe('loaded off')

  backend.signOut()
  expect(seen(feature)).toBe('waiting off')
  useCalendarP1Feature()
  await expect.poll(() => backend.questions).toHaveLength(3)
  backend.answer(2, true)
  await expect.poll(() => seen(feature)).toBe('loaded on')
})

test('a backend that cannot be asked leaves them off until it can, and a test needs no backend', async () => {
  const backend = openBackend()
  localStorage.setItem(OVERRIDE, '1')
  const feature = useCalendarP1Feature()
  await expect.poll(() => backend.questions).toHaveLength(1)
  backend.questions[0]?.reject(new Error('No network'))
  await expect.poll(() => seen(feature)).toBe('loaded off')

  // The network is back.
  backend.tellLate()
  await expect.poll(() => backend.questions).toHaveLength(2)
  backend.answer(1, true)
  await expect.poll(() => seen(feature)).toBe('loaded on')

  backend.signOut()
  localStorage.setItem(OVERRIDE, 'true')
  expect(seen(useCalendarP1Feature())).toBe('loaded on')
  expect(backend.questions).toHaveLength(2)
})
