/*
 * Drives useRulePreview with a draft that the test replaces, a faked clock for the delay before a
 * search, and search answers that the test releases by hand. This lets answers arrive late or out
 * of order while the shown state and e-mail ids are compared at each step.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import type { RulePreviewRequest, RulePreviewResult } from '#shared/types/email-rules.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { openStores } from '#tests/support/store/open-stores.ts'
import type { EmailRuleDraft } from '../../rules/rule-draft.ts'
import { PREVIEW_DELAY_MS, useRulePreview } from './rule-preview.ts'

test('only the latest condition is searched, and only its e-mails show', async () => {
  const { brain, push } = openStores(await openQuietMailbox(0))
  const answers = new Map<string, PromiseWithResolvers<RulePreviewResult>>()
  // Each search stays open under its condition until answer() resolves it, so a newer one can
  // finish first.
  brain.intercept('previewRuleMatches', async (_answer, request) => {
    const answer = Promise.withResolvers<RulePreviewResult>()
    answers.set((request as RulePreviewRequest).condition, answer)
    return { success: true, data: await answer.promise }
  })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())

  const draft = shallowRef<EmailRuleDraft | null>(null)
  const scope = effectScope()
  afterUse(() => scope.stop())
  const preview = scope.run(() => useRulePreview(() => draft.value))
  const shown = () => [preview?.previewState.value, preview?.samples.value.map(({ id }) => id)]
  const propose = async (when: string, waitMs: number) => {
    draft.value = { name: 'Mail', when, actions: ['Star it'] }
    // Vue's watchers must see the new draft before the clock moves, or the advance would pass
    // before the delay has begun.
    await nextTick()
    vi.advanceTimersByTime(waitMs)
  }
  const look = async (when: string) => {
    await propose(when, PREVIEW_DELAY_MS)
    await expect.poll(() => [...answers.keys()]).toContain(when)
  }
  const answer = (condition: string, result: Partial<RulePreviewResult>) =>
    answers.get(condition)?.resolve({ applied: true, samples: [], ...result })
  const sample = { id: 'm1', subject: 'Boat', from: 'Bo', snippet: '', date: null }

  // This condition stays idle even after the full delay, and the list of requests below shows that
  // it was not searched.
  await propose('no', PREVIEW_DELAY_MS)
  expect(shown()).toEqual(['idle', []])
  // Replaced one millisecond before the delay ends, so no request for boats goes out.
  await propose('boats', PREVIEW_DELAY_MS - 1)
  await look('ships')
  await look('ferries')
  expect([...answers.keys()]).toEqual(['ships', 'ferries'])
  answer('ferries', { samples: [sample] })
  await expect.poll(() => shown()).toEqual(['ready', ['m1']])
  // The ships answer comes after the one for ferries and must not affect what shows.
  answer('ships', { applied: false })
  await look('canoes')
  expect(shown()).toEqual(['loading', []])
  answer('canoes', { applied: false })
  await expect.poll(() => shown()).toEqual(['unavailable', []])
  for (const state of ['offline', 'online'] as const) {
    push('onOpsNetworkStateChanged', { state })
    await nextTick()
  }
  // Reconnecting after the failed search starts loading again without a change of the draft.
  expect(shown()).toEqual(['loading', []])
  draft.value = null
  await nextTick()
  expect(shown()).toEqual(['idle', []])
  expect(brain.callsOf('previewRuleMatches')).toContainEqual({
    condition: 'ships',
    actions: ['Star it'],
    days: 30,
    limit: 5,
  })
})
