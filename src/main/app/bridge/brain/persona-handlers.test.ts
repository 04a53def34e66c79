/*
 * Checks the persona handlers against a local backend whose answers can be planned or held back.
 * The first test holds the slow requests open and expects the page to be answered anyway. The
 * second has a correction refused in two ways and compares the error fields the page receives.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { openBrain } from '#tests/support/open-brain.ts'
import { personaHandlers } from './persona-handlers.ts'

const BRAIN = '/api/inbox-brain'

test('long operations are answered at once, and every success has data', async () => {
  const { backend, start } = await openBrain()
  const emailBrain = start()
  const { window } = createTestWindow()
  const handlers = personaHandlers({ emailBrain })
  const held = Promise.withResolvers<void>()
  // Both requests stay open until the end of the test, so refresh and rebuild could not return
  // here if they waited for them.
  backend.faults.plan(`GET ${BRAIN}/persona`, { heldUntil: held.promise })
  backend.faults.plan(`POST ${BRAIN}/cold-start/rebuild`, { heldUntil: held.promise })
  const done = { success: true, data: true }
  expect(await handlers.refresh()).toEqual(done)
  expect(await handlers.rebuild()).toEqual(done)
  expect(await handlers.recordAiDraftEdit(window, undefined as never)).toEqual(done)
  // The phase shows that the rebuild is under way although its request is still held.
  expect(await handlers.getCached()).toMatchObject({ data: { rebuild: { phase: 'rebuilding' } } })

  const item = { sectionId: 'how-you-write', itemId: 'tone' }
  expect(await handlers.setWritingRule(window, { itemId: 'tone', enabled: false })).toEqual(done)
  expect(await handlers.forgetItem(window, item)).toEqual(done)
  expect(await handlers.setLearningToastSilenced(window, { silenced: true })).toEqual(done)
  held.resolve()
})

test('a window gets the reason for a refused correction, and can distinguish a missing model', async () => {
  const { backend, start } = await openBrain()
  const { window } = createTestWindow()
  const handlers = personaHandlers({ emailBrain: start() })
  const fix = { sectionId: 'how-you-write', itemId: 'tone', prompt: 'x' }
  // The first refusal keeps the code and status of the service; the second has an empty body, and
  // its 501 becomes a code without a status.
  const refusals = [
    [json({ detail: { code: 'fix_rejected' } }, 422), { code: 'fix_rejected', status: 422 }],
    [json({}, 501), { code: 'email_brain_agent_not_ready' }],
  ] as const
  for (const [answer, fields] of refusals) {
    backend.faults.plan(`POST ${BRAIN}/persona/structured/row/fix`, { answer })
    expect(await handlers.fixItem(window, fix)).toEqual({
      success: false,
      error: { message: expect.any(String), ...fields },
    })
  }
})
