import { expect, test } from 'vitest'
import { createLiveFields } from './live-fields.ts'
import { createConversation } from './state.ts'

test('an incomplete report about the start of the sandbox can still be shown', () => {
  const conversation = createConversation()
  const { applyProjectEvent } = createLiveFields(conversation)
  const report = (boot: unknown) =>
    applyProjectEvent({
      kind: 'project-event',
      reqId: '',
      eventType: 'project_field',
      payload: { field_name: 'session_state.qev_boot', field_value: boot },
    })
  report({ ask_id: 'a', phases: [null, { id: 'load_skills', started_at_ms: 'soon' }], completed_at_ms: null })
  const boot = { ask_id: 'a', mode: '', phases: [{ id: 'load_skills', status: '' }] }
  expect(conversation.state.boot).toStrictEqual(boot)
  report('cold')
  expect(conversation.state.boot).toStrictEqual(boot)
  report({})
  expect(conversation.state.boot?.phases).toEqual([])
})
