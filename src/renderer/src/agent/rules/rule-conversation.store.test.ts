/*
 * Runs whole conversations with the agent of the test setup, from the seed to the proposal in the
 * last message. The first test records what could be shown at every change of the messages. The
 * second lets one conversation propose a change, then resumes it three times and has
 * `watchRuleBaseline` compare a different server version with its history each time.
 */
import { expect, test } from 'vitest'
import { ref, shallowRef, watch } from 'vue'
import { type OpenConversation, openConversations } from '#tests/support/store/open-conversations.ts'
import { type RuleBaseline, watchRuleBaseline } from './edit-baseline.ts'
import { buildRuleActionBody } from './rule-body.ts'
import { type EmailRuleDraft, parseEmailRuleDraft } from './rule-draft.ts'
import { buildEmailRuleCreatorSeed, buildEmailRuleEditSeed } from './rule-seeds.ts'
import { type EmailRuleTarget, parseEmailRuleTarget } from './seed-lines.ts'
import { SKILL_CREATOR_SESSION_STATE } from './seed-texts.ts'

/**
 * The body has about 200,000 characters with quotes, line breaks and a symbol outside ASCII. It
 * must come back unchanged from the seed when the conversation is resumed.
 */
const TARGET: EmailRuleTarget = {
  slug: 'invoices',
  source: 'email',
  ownerDorovId: null,
  body: 'Note the "amount" ⛵\n'.repeat(10_000),
  name: 'Invoices',
  when: 'invoices',
  actions: ['Note the amount'],
  mode: 'auto_run',
  revision: '1',
}

/** Returns the proposal in the last message. */
const draftIn = ({ messages }: OpenConversation, isEdit: boolean): EmailRuleDraft | null =>
  parseEmailRuleDraft(messages.value.at(-1)?.content ?? '', isEdit)

test("the agent proposes a new rule from the user's words, and it shows once it is complete", async () => {
  const { agent, open } = await openConversations()
  const conversation = open()
  const shown: (EmailRuleDraft | null)[] = []
  // With a sync flush the callback runs at each change. The default would merge the changes of one
  // tick and could hide an intermediate state.
  const stop = watch(conversation.messages, () => void shown.push(draftIn(conversation, false)), {
    flush: 'sync',
  })
  const seed = buildEmailRuleCreatorSeed('Star invoices and forward them to a@partner.example')
  conversation.startNew(seed, [], [], { createSessionState: SKILL_CREATOR_SESSION_STATE })
  await conversation.untilIdle()
  stop()
  const project = agent.projects.get(conversation.projectId.value ?? '')
  expect(project?.sessionState).toMatchObject({ skills_writable: true, creator_mode: true })
  const draft = draftIn(conversation, false)
  // `quickSteps` is set only if the draft has steps and its runtime is not the agent. The forward
  // comes first here, although the user's words name the star first.
  expect(draft && buildRuleActionBody(draft).quickSteps).toEqual([
    { action: 'forward', to: ['a@partner.example'] },
    { action: 'star' },
  ])
  // At least four earlier states gave no proposal, so the block arrived in parts and was not shown
  // while incomplete.
  const first = shown.findIndex(Boolean)
  expect(first).toBeGreaterThan(3)
  // The texts are compared because a set tells objects apart by identity. A proposal that changed
  // or vanished again would add a second entry.
  expect(new Set(shown.slice(first).map(one => JSON.stringify(one)))).toEqual(
    new Set([JSON.stringify(draft)]),
  )
})

test('a resumed change of a rule can be saved, unless the rule was changed elsewhere', async () => {
  const { open } = await openConversations()
  const first = open()
  first.startNew(buildEmailRuleEditSeed(TARGET))
  await first.untilIdle()
  const proposed = draftIn(first, true)
  if (!proposed?.body) throw new Error('The agent has proposed nothing')
  // The proposal only adds to the old text, so the versions compared below share a long beginning
  // and differ at the end.
  expect(proposed.body.startsWith(TARGET.body)).toBe(true)
  first.dispose()

  const resume = async (live: RuleBaseline) => {
    const conversation = open()
    // `loadingHistory` stays true until the messages are back, or the watcher would judge the
    // version by an empty history. There is no `revision` here, because the watcher treats it as
    // optional.
    const state = {
      pending: ref<RuleBaseline | null>(live),
      target: shallowRef<EmailRuleTarget | null>(TARGET),
      ready: ref(false),
      loadingHistory: ref(true),
      messages: conversation.messages,
      body: ref<string | null>(null),
      when: ref<string | null>(null),
      saved: ref(false),
      error: ref(false),
    }
    const watcher = watchRuleBaseline(state)
    await conversation.resumeProject(first.projectId.value ?? '')
    await expect.poll(() => conversation.status.value).toBe('ready')
    expect(parseEmailRuleTarget(conversation.messages.value[0]?.content ?? '')).toEqual(TARGET)
    state.loadingHistory.value = false
    // The effect runs later than the change, so this waits for either outcome.
    await expect.poll(() => state.ready.value || state.error.value).toBe(true)
    watcher.stop()
    return { ready: state.ready.value, saved: state.saved.value }
  }
  // The proposed version is known from the draft and differs from `TARGET`, so it counts as saved.
  // The original version is known too, but nothing was changed.
  expect(await resume({ body: proposed.body, when: proposed.when })).toEqual({ ready: true, saved: true })
  expect(await resume({ body: TARGET.body, when: TARGET.when })).toEqual({ ready: true, saved: false })
  // The condition is the original one, so the added line alone makes this version unknown.
  const elsewhere = { body: `${proposed.body}- Delete it`, when: TARGET.when }
  expect(await resume(elsewhere)).toEqual({ ready: false, saved: false })
})
