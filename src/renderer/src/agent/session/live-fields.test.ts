/*
 * Feeds reports about the start of the sandbox into the live fields and reads the outcome from
 * `state.boot`, which keeps its value between reports until `reset`.
 */
import { expect, test } from 'vitest'
import { createLiveFields } from './live-fields.ts'
import { createConversation } from './state.ts'

const openFields = () => {
  const conversation = createConversation()
  const { applyProjectEvent, reset } = createLiveFields(conversation)
  const report = (boot: unknown, replay = false) =>
    applyProjectEvent({
      replay,
      kind: 'project-event',
      reqId: '',
      eventType: 'project_field',
      payload: { field_name: 'session_state.qev_boot', field_value: boot },
    })
  return { conversation, report, reset }
}

test('an incomplete report about the start of the sandbox can still be shown', () => {
  const { conversation, report } = openFields()
  // The null phase is dropped and “soon” is left out because it is not a finite number, while a
  // missing text becomes an empty one.
  report({ ask_id: 'a', phases: [null, { id: 'load_skills', started_at_ms: 'soon' }], completed_at_ms: null })
  const boot = { ask_id: 'a', mode: '', phases: [{ id: 'load_skills', status: '' }] }
  expect(conversation.state.boot).toStrictEqual(boot)
  report('cold')
  expect(conversation.state.boot).toStrictEqual(boot)
  report({})
  expect(conversation.state.boot?.phases).toEqual([])
})

test('the start of the sandbox shows only with the message that needed it', () => {
  const { conversation, report, reset } = openFields()
  const complete = { ask_id: 'a', phases: [], completed_at_ms: 1 }
  report(complete)
  reset()
  // After the reset no start is shown, so a replayed and completed one matches no `ask_id` and is
  // ignored.
  report(complete, true)
  expect(conversation.state.boot).toBeNull()
})
