/*
 * Runs useTriggerRefresh against a real store and a faked bridge, on a fake clock that starts at
 * zero. The bridge notes the time of each request, so the tests can compare the whole series of
 * waits with exact numbers. openSkills loads the store first and then starts the refresh in an
 * effect scope, which plays the part of the component.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { EmailSkill, TriggerSummaryStatus } from '#shared/types/email-brain.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { useEmailBrainStore } from '../brain-store.ts'
import { useTriggerRefresh } from './trigger-refresh.ts'

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

/**
 * The text differs with the status, so a test can tell the new condition from the old one.
 */
const invoices = (triggerSummaryStatus: TriggerSummaryStatus): EmailSkill => ({
  slug: 'invoices',
  displayName: 'Invoices',
  description: '',
  triggerSummary: triggerSummaryStatus === 'ready' ? 'Invoices of any kind' : 'Bills',
  triggerSummaryStatus,
  triggerSummarySource: 'auto',
  enabled: true,
  autoExecute: true,
  triggerKind: 'auto',
})

/** Opens skills whose condition the server has at `readyAtMs`. It takes `answerMs` for each answer but the first. */
const openSkills = async (readyAtMs: number, { slugs = ['invoices'], answerMs = 0 } = {}) => {
  const askedAtMs: number[] = []
  const { push } = openPageBridge({
    emailBrain: {
      async getSkills() {
        // push returns the new length, which is 1 for the first request. That one must not be
        // delayed: openSkills awaits it while the fake clock stands still, so it would never end.
        const isFirst = askedAtMs.push(Date.now()) === 1
        // The status is fixed when the request arrives, not when its delayed answer leaves.
        const skill = invoices(Date.now() < readyAtMs ? 'generating' : 'ready')
        if (answerMs > 0 && !isFirst) await new Promise(resolve => setTimeout(resolve, answerMs))
        return { success: true, data: slugs.map(slug => ({ ...skill, slug })) }
      },
    },
  })
  setActivePinia(createPinia())
  const brain = useEmailBrainStore()
  await brain.getSkills()
  const manager = effectScope()
  manager.run(() => useTriggerRefresh(async () => void (await brain.refreshSkillsCache())))
  const skill = () => brain.skillsCache?.[0]
  return { askedAtMs, push, manager, skill }
}

test('a condition appears as soon as the server has generated it', async () => {
  const { askedAtMs, skill } = await openSkills(10_000)
  // The request at 6000 came too early for a condition ready at 10 000, and the next is due only
  // at 14 000.
  await vi.advanceTimersByTimeAsync(13_000)
  expect(skill()).toMatchObject({ triggerSummaryStatus: 'generating' })
  await vi.advanceTimersByTimeAsync(1000)
  expect(skill()).toMatchObject({ triggerSummaryStatus: 'ready', triggerSummary: 'Invoices of any kind' })
  await vi.runAllTimersAsync()
  expect(askedAtMs).toEqual([0, 2000, 6000, 14_000])
})

test('several conditions are requested together', async () => {
  const { askedAtMs } = await openSkills(1000, { slugs: ['invoices', 'travel'], answerMs: 100 })
  await vi.runAllTimersAsync()
  // Both skills finish their first wait at 2000 and share that request.
  expect(askedAtMs).toEqual([0, 2000])
})

test('the wait ends even if the server never finishes', async () => {
  const { askedAtMs, skill } = await openSkills(Number.POSITIVE_INFINITY)
  await vi.runAllTimersAsync()
  // The waits of 2, 4, 8, 15 and 30 seconds add up to 59, after which nothing more is asked.
  expect(askedAtMs).toEqual([0, 2000, 6000, 14_000, 29_000, 59_000])
  // Only the status was changed locally, so the old text remains.
  expect(skill()).toMatchObject({ triggerSummaryStatus: 'ready', triggerSummary: 'Bills' })
})

test('nothing is requested after the manager has closed or the user has signed out', async () => {
  const closed = await openSkills(10_000)
  closed.manager.stop()
  await vi.runAllTimersAsync()
  // The single request is the one openSkills made itself.
  expect(closed.askedAtMs).toEqual([0])

  const signedOut = await openSkills(10_000)
  signedOut.push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  await vi.runAllTimersAsync()
  expect(signedOut.askedAtMs).toHaveLength(1)
})
