// Helpers that do a part of the agent's work, and the rating of the result.

import { beforeAll, expect, test } from 'vitest'
import type { SceneAgent, SceneHelper } from '#local-backend/agent/scene.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { json } from '#local-backend/answers.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

const openWindow = async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  const shown = agentScreen(screen)
  await shown.open()
  return { ...shown, app, agent: app.backend.store.of(scriptedAgent) }
}

/**
 * Both tests use this window one after the other, and each starts a conversation of its own in it.
 */
let world: Awaited<ReturnType<typeof openWindow>>

beforeAll(async () => {
  world = await openWindow()
})

const STEPS = 20
const RATE = 'POST /api/submit_agent_result_rating'

/** Reports the same steps repeatedly. The last reports say that they have ended. */
const tellMuch = (helper: SceneHelper): void => {
  // 5000 reports share 20 step names, 250 for each: report 4999 belongs to step 19. A view that
  // added a row for each report would show thousands.
  for (let told = 0; told < 5000; told++) {
    const step = `step ${told % STEPS}`
    helper.tell({ kind: 'tool', tool: 'bash', title: step, step, detail: { command: `count ${told}` } })
  }
  // The reports in the loop have no state, so these two are the ones that count as done. Their
  // step names are new, which brings the rows to 22.
  const done = { kind: 'tool', state: 'completed', title: 'Done' } as const
  helper.tell({ ...done, tool: 'webfetch', step: 'web', detail: { description: 'Look up the tide' } })
  helper.tell({ ...done, tool: 'validate_skill', step: 'check', detail: { path: '/skills/tide' } })
}

test('a helper that reports a lot has one row for each step, also in a new view, and can be stopped alone', async () => {
  const { agent, page, transcript, start, newChat, openPast } = world
  // Passes the turn and the helper out of the scene, so that the test can cut the connection and
  // send reports while the scene is still playing.
  const begun = Promise.withResolvers<Readonly<{ turn: SceneAgent; helper: SceneHelper }>>()
  agent.scenes.push({
    name: 'many steps',
    async play(turn) {
      await turn.delegate({ description: 'Count the waves', prompt: 'All', helper: 'counter' }, helper => {
        tellMuch(helper)
        begun.resolve({ turn, helper })
        // Never resolves, so the helper works until it is stopped. The sentence after it can then
        // be said only if the stop ends the helper and not the whole turn.
        return new Promise(() => {})
      })
      await turn.say('I go on without it.')
    },
  })
  const card = transcript().getByRole('region', { name: 'Helper' })
  const rows = card.locator('.task-activity > li')
  const showRows = () => card.getByRole('button', { name: 'Show what the helper does' }).click()
  // The text has the form 00:02 with leading zeros, so comparing strings gives the order of the
  // times.
  const quietTime = async () => (await card.locator('.now .number').textContent()) ?? ''

  await start('many steps')
  const { turn, helper } = await begun.promise
  await card.getByText('Preparing the next step').waitFor()
  await showRows()
  await waitFor('a row for each step', async () => (await rows.count()) === STEPS + 2)
  expect(await rows.locator('.is-done').count()).toBe(2)
  expect(await rows.locator('.is-error').count()).toBe(0)
  expect(await findAccessibilityFaults(page())).toEqual([])

  await waitFor('some quiet', async () => (await quietTime()) >= '00:02')
  // The next report is made while the connection is down, so it can reach the view only after the
  // window has connected again.
  turn.cutConnection()
  helper.tell({ kind: 'text', title: 'Told while nobody listened', step: 'say' })
  await card.getByText('Told while nobody listened').first().waitFor()
  // A report that arrives late is no sign of life from now, so the quiet time must not start again
  // at zero.
  expect((await quietTime()) >= '00:02').toBe(true)
  // Tells something new at each try until the time falls back. All these reports share the step
  // "say", so they add one row however many there are.
  await waitFor('signs of life', async () => {
    helper.tell({ kind: 'text', title: `Told at ${Date.now()}`, step: 'say' })
    return (await quietTime()) < '00:02'
  })

  await newChat()
  await openPast('many steps')
  await showRows()
  // The view is built again from the stored conversation, with the 20 steps, the two finished ones
  // and "say": 23 rows.
  await waitFor('the same rows', async () => (await rows.count()) === STEPS + 3)

  // Each try looks for the result before it presses, and the short timeout keeps a try from
  // waiting long for a button that has gone.
  await waitFor('the stop', async () => {
    if ((await card.getByText('The helper has failed').count()) > 0) return true
    await card.getByRole('button', { name: /^Stop/ }).click({ timeout: 500 })
    return false
  })
  await transcript().getByText('I go on without it.').waitFor()
})

test('on a slow server the rating is sent first, then what was wrong; a refused rating returns to the one before', async () => {
  const { app, start } = world
  const { faults, requests } = app.backend
  const page = app.page()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const bodies = () => requests.to(RATE).map(request => request.json())
  await start('hello')
  // Holds back the answer to the rating, so that the reason is chosen and sent while the rating is
  // still on its way.
  const held = Promise.withResolvers<void>()
  faults.plan(RATE, { heldUntil: held.promise })
  await button('Bad answer').click()
  await button('Found the wrong mail').click()
  expect(await findAccessibilityFaults(page)).toEqual([])
  await page.getByRole('dialog').getByRole('button', { name: 'Send' }).click()
  await waitFor('the rating', () => bodies().length === 1)
  held.resolve()
  await waitFor('the feedback', () => bodies().length === 2)
  // Both requests carry the rating -1. The empty reason comes first, which shows the order in
  // which they were sent.
  expect(bodies()).toEqual([
    expect.objectContaining({ rating: -1, reason: '' }),
    expect.objectContaining({ rating: -1, reason: 'components_feedback_vedovud_agent_wrong_email_found' }),
  ])

  const isPressed = (name: string) => button(name).getAttribute('aria-pressed')
  // The button stays disabled for a while after the feedback, so the next rating waits until it
  // can be given.
  await waitFor(
    'the answer',
    async () => (await button('Good answer').getAttribute('aria-disabled')) === 'false',
  )
  const refused = Promise.withResolvers<void>()
  faults.plan(RATE, { heldUntil: refused.promise, answer: json({ status: 3, message: 'Too late.' }) })
  await button('Good answer').click()
  // Read while the answer is still held, so the buttons change at once and do not wait for the
  // server.
  expect([await isPressed('Good answer'), await isPressed('Bad answer')]).toEqual(['true', 'false'])
  refused.resolve()
  // The refusal brings back the rating that was last accepted, not a state without any rating.
  await waitFor('the earlier rating', async () => (await isPressed('Bad answer')) === 'true')
})
