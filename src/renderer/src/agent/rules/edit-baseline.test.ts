/*
 * Runs `watchRuleBaseline` on plain refs and reads back which of its flags end up set. Each test
 * opens an edit while the history is still loading, with a proposal from the user as the only
 * message. It then ends the loading, in most cases after or before adding the same proposal from
 * the assistant, and waits one tick for the effect.
 */
import { expect, test } from 'vitest'
import { nextTick, ref } from 'vue'
import { type RuleBaseline, watchRuleBaseline } from './edit-baseline.ts'
import type { EmailRuleTarget } from './seed-lines.ts'

const TARGET: EmailRuleTarget = {
  slug: 'boats',
  source: 'email',
  body: '---\nname: boats\n---\nStar it\n',
  name: 'Boats',
  when: 'boats',
  actions: [],
  mode: 'on_demand',
}
/**
 * Differs from `TARGET` in both text and condition, so the version at the beginning of the
 * conversation cannot make it known.
 */
const PROPOSED = { name: 'Boats', when: 'ships', actions: [], body: '---\nname: boats\n---\nArchive it' }

const proposal = (role = 'assistant') => ({
  role,
  content: `\`\`\`email_rule\n${JSON.stringify(PROPOSED)}\n\`\`\``,
})

const openEdit = (pending: RuleBaseline, source: EmailRuleTarget['source'] = 'email') => {
  // The user's message holds a complete proposal, but only those of the assistant count as drafts.
  // It must not make a version known.
  const state = {
    pending: ref<RuleBaseline | null>(pending),
    target: ref<EmailRuleTarget | null>({ ...TARGET, source }),
    ready: ref(false),
    loadingHistory: ref(true),
    messages: ref([proposal('user')]),
    body: ref<string | null>(null),
    when: ref<string | null>(null),
    revision: ref<string | null>(null),
    saved: ref(false),
    error: ref(false),
  }
  const watcher = watchRuleBaseline(state)
  return {
    state,
    watcher,
    /** Returns "ready", "ready saved", "error" or an empty text. */
    async standing() {
      // The effect runs at once when it is created, but later changes only queue it until the next
      // flush.
      await nextTick()
      return (['ready', 'saved', 'error'] as const).filter(name => state[name].value).join(' ')
    },
  }
}

test('a rule can be saved once the history shows that the conversation knows its current version', async () => {
  const { state, standing } = openEdit({ ...PROPOSED, revision: '2' })
  expect(await standing()).toBe('')
  // The version stays pending after this error, so the next message leads to another attempt,
  // which also clears the error.
  state.loadingHistory.value = false
  expect(await standing()).toBe('error')
  state.messages.value = [...state.messages.value, proposal()]
  expect(await standing()).toBe('ready saved')
  expect([state.body.value, state.when.value, state.revision.value, state.pending.value]).toEqual([
    PROPOSED.body,
    'ships',
    '2',
    null,
  ])
})

// "Star it" equals the text of `TARGET` once the fields are removed, which happens only for mail
// rules. In the last row the condition is not checked, but "x" still differs from "boats", so the
// version counts as saved.
test.each<[why: string, pending: RuleBaseline, source: EmailRuleTarget['source'], standing: string]>([
  ['unchanged', TARGET, 'email', 'ready'],
  ['the server has written its fields anew', { body: 'Star it', when: 'boats' }, 'email', 'ready'],
  ['its text changed elsewhere', { body: 'Delete it', when: 'boats' }, 'email', 'error'],
  ['its condition changed elsewhere', { body: TARGET.body, when: 'all mail' }, 'email', 'error'],
  ['the fields of a skill changed elsewhere', { body: 'Star it', when: 'boats' }, 'sandbox', 'error'],
  ['a skill has no condition of its own', { body: TARGET.body, when: 'x' }, 'sandbox', 'ready saved'],
])('whether a resumed change of a rule can be saved: %s', async (_, pending, source, expected) => {
  const { state, standing } = openEdit(pending, source)
  state.loadingHistory.value = false
  state.messages.value = [...state.messages.value, proposal()]
  expect(await standing()).toBe(expected)
  expect(state.pending.value === null).toBe(state.ready.value)
})

test('nothing is decided after the view has closed', async () => {
  const { state, watcher, standing } = openEdit(TARGET)
  // `TARGET` would be accepted as soon as the loading ends, so only the stopped watcher explains
  // the empty result.
  watcher.stop()
  state.loadingHistory.value = false
  expect(await standing()).toBe('')
})
