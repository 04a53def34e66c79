/*
 * Tests the simulation against the test backend, from preparing a run of sent messages to
 * comparing the rules on it, giving feedback and paging. The number of evaluation requests is the
 * main measure: it shows which results are reused and which checks are made again. Held or failing
 * answers create the moments in which a comparison is cancelled, retried or overtaken. The count
 * runs on for the whole test, so later expectations include the earlier checks.
 */
import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import { json } from '#local-backend/answers.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { DEFAULT_SEND_CHECK_MODEL } from '#shared/send-check/constants.ts'
import type { SendCheckRuleSettings } from '#shared/send-check/rules.ts'
import { message } from '#tests/support/send-check/example-records.ts'
import { openSendCheck } from '#tests/support/store/open-send-check.ts'
import { createSimulationPages } from './simulation-pages.ts'
import { useSendCheckSimulation } from './use-simulation.ts'

const EVALUATE = 'POST /api/vu-zodar/send-check/simulation/evaluate'

const openSimulation = async () => {
  const world = await openSendCheck()
  const simulation = world.use(useSendCheckSimulation)
  // The settings are those that the server has stored, so comparing with them puts the same rules
  // on both sides.
  const stored = await callMain(main => main.sendCheck?.getRules())
  if (!stored.success) throw new Error('The sample user has rules')
  const { revision, overrides, customRules } = stored.data
  const settings: SendCheckRuleSettings = { revision, overrides, customRules }
  return {
    ...world,
    simulation,
    settings,
    withoutAttachments: { ...settings, overrides: { attachment: { enabled: false, question: null } } },
    countChecks: () => world.backend.requests.to(EVALUATE).length,
    /** Makes all checks wait until the returned function is called. */
    hold() {
      const { promise, resolve } = Promise.withResolvers<void>()
      // Covers three requests, as many as are checked at the same time.
      world.backend.faults.plan(EVALUATE, { heldUntil: promise }, 3)
      return resolve
    },
  }
}

/**
 * Counts the findings under the rules being tried, over all messages that have a result.
 */
const countFindings = ({ candidate }: ReturnType<typeof useSendCheckSimulation>) =>
  [...candidate.value.values()].flatMap(({ findings }) => findings).length

test('a hundred messages are checked three at a time, and a review before a send still passes', async () => {
  const { simulation, settings, withoutAttachments, countChecks, hold, backend, mostAtOnce } =
    await openSimulation()
  await simulation.prepare('en-US', 100)
  // Must be planned before the comparison starts, or the first checks would be answered at once.
  const release = hold()
  const comparison = simulation.compare(withoutAttachments)
  await backend.requests.waitFor(EVALUATE, 3)
  // The review gets its answer while three checks are still held, so it does not wait behind them.
  const review = await callMain(main => main.sendCheck?.review('own', message, DEFAULT_SEND_CHECK_MODEL))
  expect(review).toMatchObject({ success: true })
  // No fourth check has started, because none of the three has ended.
  expect(countChecks()).toBe(3)

  release()
  await comparison
  // Each of the 100 messages is checked once with the stored rules and once with the changed ones,
  // which makes 200.
  expect([countChecks(), mostAtOnce(), simulation.progress.value]).toEqual([200, 3, 200])
  expect([simulation.completed.value, simulation.error.value]).toEqual([100, false])
  const withFewerRules = countFindings(simulation)

  simulation.invalidate()
  await simulation.compare(settings)
  // The stored rules were tried in the first run.
  expect(countChecks()).toBe(200)
  // The attachment rule is on again here, so more is found than without it.
  expect(countFindings(simulation)).toBeGreaterThan(withFewerRules)
})

test('what is cancelled stops at once, and only the missing checks are made later', async () => {
  const { simulation, settings, countChecks, hold, backend } = await openSimulation()
  await simulation.prepare('en-US', 10)
  // Only one check gets this answer; the other nine succeed.
  backend.faults.plan(EVALUATE, { answer: { status: 500 } })
  await simulation.compare(settings)
  // Ten checks and not twenty, because both sides have the same rules and share each result.
  expect([simulation.error.value, simulation.needsComparison.value, countChecks()]).toEqual([true, true, 10])
  expect([...simulation.phases.value.values()]).toEqual(['error'])

  const release = hold()
  const abandoned = simulation.compare(settings, true)
  // The eleventh request is the repeated check. Cancelling before it arrives would not show that a
  // running one can be abandoned.
  await backend.requests.waitFor(EVALUATE, 11)
  simulation.cancel()
  // This ends although the server still holds its answer.
  await abandoned
  release()
  // Cancelling also clears the phases and the earlier error.
  expect([simulation.busy.value, simulation.phases.value.size, simulation.error.value]).toEqual([
    false,
    0,
    false,
  ])
  await simulation.compare(settings, true)
  // Ten checks at first, one that was abandoned and one that completed make twelve. The nine good
  // results were not asked for again.
  expect([countChecks(), simulation.needsComparison.value]).toEqual([12, false])
})

test('feedback belongs to what was found, also when two answers cross', async () => {
  const { simulation, settings, usageEvents, backend } = await openSimulation()
  await simulation.prepare('en-US', 2)
  // The empty defaults only satisfy the types; the run has two messages.
  const [first = '', second = ''] = simulation.run.value?.items.map(({ id }) => id) ?? []
  // Nothing has been found yet, so there is nothing that the feedback could belong to.
  expect(await simulation.feedback(first, 'missed', '')).toBe(false)
  await simulation.compare(settings)
  backend.faults.plan('POST /api/vu-zodar/send-check/simulation/feedback', { answer: { status: 503 } })
  expect([await simulation.feedback(first, 'missed', ''), simulation.error.value]).toEqual([false, true])
  // Both are sent before either is awaited. The answer to one must not wipe out the feedback of
  // the other.
  const given = [simulation.feedback(first, 'missed', 'The fee'), simulation.feedback(second, 'expected', '')]
  expect([await Promise.all(given), simulation.error.value]).toEqual([[true, true], false])
  const feedback = { [first]: { verdict: 'missed', note: 'The fee' }, [second]: { verdict: 'expected' } }
  expect(simulation.run.value?.feedback).toMatchObject(feedback)

  const runId = simulation.run.value?.runId ?? ''
  // Another run takes the place of the first, so the feedback below has to come from resuming and
  // not from what was still in memory.
  await simulation.prepare('en-US', 1)
  expect(await simulation.resume(runId, settings)).toBe(true)
  expect(simulation.run.value?.feedback).toMatchObject(feedback)
  // The results came back with the run, so no message has to be checked again.
  expect(simulation.needsComparison.value).toBe(false)
  expect(usageEvents).toEqual([
    'compose_send_check_simulation_started',
    'compose_send_check_simulation_succeeded',
  ])
})

test('sent mail is paged through in both directions, and a failure keeps the place', async () => {
  const { simulation, settings, countChecks, backend } = await openSimulation()
  const isOpen = shallowRef(true)
  // The options are functions, so each step sees their current values, such as isOpen at the end
  // of this test.
  const pages = createSimulationPages(simulation, {
    isOpen: () => isOpen.value,
    locale: () => 'en-US',
    settings: () => settings,
  })
  const runId = () => simulation.run.value?.runId
  // Too small, too large, not whole and empty: none of these sizes may start a run.
  for (const size of [0, 101, 2.5, '']) {
    pages.pageSize.value = size
    await pages.startFirstPage()
  }
  expect(runId()).toBeUndefined()

  pages.pageSize.value = 2
  await pages.startFirstPage()
  const first = runId()
  await pages.showNextPage()
  const second = runId()
  await pages.showNextPage()
  // The history holds the runs before the current one, oldest first; the third page is not in it.
  expect(pages.pageHistory.value).toEqual([first, second])
  // Three pages of two messages, each checked once since the rules are the same on both sides.
  expect(countChecks()).toBe(6)

  // Only the next request for the second page fails, so the same step can succeed afterwards.
  backend.faults.plan(`GET /api/vu-zodar/send-check/simulation/${second}`, { answer: json({}, 404) })
  await pages.showPreviousPage()
  // The second page stays in the history until it has really been opened.
  expect([simulation.error.value, pages.pageHistory.value]).toEqual([true, [first, second]])
  await pages.showPreviousPage()
  // Going back takes the page out of the history and reuses its results, so the count stays at
  // six.
  expect([runId(), pages.pageHistory.value, countChecks()]).toEqual([second, [first], 6])

  await pages.openRun('no run')
  // An id that cannot be opened leaves the current run and its history as they were.
  expect([simulation.error.value, runId(), pages.pageHistory.value]).toEqual([true, second, [first]])
  // Spaces around a pasted id are ignored. A run opened by its id starts with an empty history.
  await pages.openRun(` ${first} `)
  expect([runId(), pages.pageHistory.value]).toEqual([first, []])

  isOpen.value = false
  await pages.startFirstPage()
  // While the dialog is closed, starting a page checks nothing.
  expect(countChecks()).toBe(6)
})
