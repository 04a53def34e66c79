/*
 * Exercises the rule card of a conversation against the local backend: saving, enabling, editing,
 * leaving and asking for another version. openWorld prepares the backend, the shell and a sample
 * rule; openView runs useRuleChat over a conversation in its own effect scope and waits for a
 * draft; choose confirms the draft and returns the commitStatus. The tests compare the card's
 * saveState with what the backend has stored, and count calls to show that nothing was sent twice.
 * Views that are opened with the same project id belong to one conversation, which the tests about
 * reopening and parallel views depend on.
 */
import { expect, test } from 'vitest'
import { computed, effectScope, ref } from 'vue'
import { smartRules } from '#local-backend/agent/rules/smart-rules.ts'
import { ownSkills } from '#local-backend/ai/brain/own-skills.ts'
import { json } from '#local-backend/answers.ts'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { ruleCommitRequestId } from '#shared/agent/rule-commit-id.ts'
import type { RuleCommitOutcome, RuleCommitParams } from '#shared/types/email-rules.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useNativeAgentShellStore } from '../../agent-shell-store.ts'
import { buildEmailRuleCreatorSeed, buildEmailRuleEditSeed } from '../../rules/rule-seeds.ts'
import type { EmailRuleTarget } from '../../rules/seed-lines.ts'
import type { ChatViewProps } from '../chat-context.ts'
import { useRuleChat } from './rule-chat.ts'

const COMMIT = 'POST /api/inbox-brain/email-skill/rules/commit'
const RECEIPT = 'GET /api/inbox-brain/email-skill/rules/receipts/{requestId}'
const AUTO_EXECUTE = 'POST /api/inbox-brain/email-skill/{slug}/auto-execute'

const openWorld = async () => {
  const world = await openConversations()
  const rules = world.backend.store.of(smartRules)
  const user = useInternalUser()
  await waitFor('the user', () => user.dogfoodLoaded)
  // Forced only once the user has loaded, so that the load is not still running when the flag is
  // set.
  user.isDogfood = true
  const shell = useNativeAgentShellStore()
  const invoices = rules.get('invoices')
  if (!invoices) throw new Error('The sample has no such rule')
  // The target carries the revision as a string while the store keeps a number, for example '2'
  // and 2.
  const target: EmailRuleTarget = {
    slug: invoices.slug,
    source: 'email',
    body: invoices.actionBodyMd,
    name: invoices.title,
    when: invoices.triggerCondition,
    actions: [],
    mode: 'auto_run',
    revision: String(invoices.revision),
  }

  /** Opens a view of a conversation, either new with a first message or an existing one. */
  const openView = async (inputs: Pick<ChatViewProps, 'seed' | 'projectId'>, conversation = world.open()) => {
    // The scope owns the reactive effects of useRuleChat, as a component would. It may be stopped
    // twice, by close and after the test, because stopping an ended scope does nothing.
    const scope = effectScope()
    afterUse(() => scope.stop())
    const rule = scope.run(() =>
      useRuleChat({
        inputs,
        conversation,
        projectId: computed(() => conversation.projectId.value ?? inputs.projectId ?? null),
        firstPrompt: computed(
          () => conversation.messages.value.find(({ role }) => role === 'user')?.content ?? '',
        ),
        scrollToEnd() {},
        composer: ref(null),
      }),
    )
    // A stopped scope returns undefined from run, so this check also narrows the type for the code
    // below.
    if (!rule) throw new Error('The scope has ended')
    // The rule chat exists before the messages do, so it has to pick up the seed or the resumed
    // conversation as it arrives.
    if (inputs.seed) conversation.startNew(inputs.seed)
    else await conversation.resumeProject(inputs.projectId ?? '')
    await conversation.untilIdle()
    // Without a draft there is nothing to confirm, so a view is handed out only when choose can be
    // used.
    await waitFor('the proposal', () => rule.draft)
    return {
      conversation,
      rule,
      project: conversation.projectId.value ?? '',
      // A save that has already begun may still finish after this. The test about leaving uses
      // that to provoke a late failure.
      close(): void {
        conversation.dispose()
        scope.stop()
      },
      // Since confirmRule is not awaited, the end of the save is seen through isSaving. Null is no
      // failure here: a created rule gives 'saved_on_demand' or 'saved_enabled', but a successful
      // change to an existing rule leaves the status null.
      async choose(choice: Parameters<typeof rule.confirmRule>[0]) {
        rule.confirmRule(choice)
        await waitFor('the save', () => !rule.isSaving)
        return rule.saveState.commitStatus
      },
    }
  }

  return {
    ...world,
    rules,
    shell,
    target,
    openView,
    // Counts requests of the window and not stored rules, so a harmless repetition would show up
    // too.
    commits: () => world.window.brain.callsOf('commitRule').length,
    /**
     * The server carries out the next request, but its answer is lost. At most, the window learns which rule it was about.
     */
    loseNextAnswer({ namesRule = false } = {}): void {
      // The interception removes itself on its first call, so the retry that follows reaches the
      // backend normally.
      const stop = world.window.brain.intercept('commitRule', async (answer, params) => {
        stop()
        // Waiting for the real answer first means that the rule is stored, although the window is
        // told 'unknown' below. The cast holds only if the commit succeeds.
        const { data } = (await answer()) as { data: Extract<RuleCommitOutcome, { kind: 'saved' }> }
        const requestId = ruleCommitRequestId(params as RuleCommitParams)
        const { slug, revision } = data.receipt
        // Spreading false adds no properties, so without namesRule the answer has neither slug nor
        // revision.
        return { success: true, data: { kind: 'unknown', requestId, ...(namesRule && { slug, revision }) } }
      })
    },
  }
}

const SEED = buildEmailRuleCreatorSeed('Star every letter about boats')

// Runs once for each kind of lost answer, because the card must find its rule with the slug and
// without it.
test.for([{ namesRule: false }, { namesRule: true }])(
  'a conversation creates only one rule, whatever is lost, repeated or changed; the lost answer: %j',
  async lost => {
    const { rules, openView, commits, loseNextAnswer } = await openWorld()
    const before = rules.all().length
    const first = await openView({ seed: SEED })
    loseNextAnswer(lost)
    // The card reports an error although the rule is now stored. The next view has to find that
    // rule and not create another.
    expect(await first.choose('save')).toBe('error')
    first.close()

    const { rule, choose, conversation } = await openView({ projectId: first.project })
    expect(await choose('save')).toBe('saved_on_demand')
    // The rule is known from here on, so saving again and enabling must both leave this number
    // unchanged.
    const saves = commits()
    await choose('save')
    expect(await choose('enable')).toBe('saved_enabled')
    expect(commits()).toBe(saves)
    // Skips the rules of the sample. The first one left is the rule of this conversation, and
    // others has to be empty.
    const [made, ...others] = rules.all().slice(before)
    expect([made?.runMode, others]).toEqual(['auto_execute', []])

    // A new proposal makes the saved state stale and clears the status. Enabling then updates the
    // same rule, so the total stays at before + 1 while the condition changes to ships.
    conversation.send('rule Archive every letter about ships')
    await conversation.untilIdle()
    expect(rule.saveState).toMatchObject({ commitStale: true, commitStatus: null })
    expect(await choose('enable')).toBe('saved_enabled')
    expect(rules.all()).toHaveLength(before + 1)
    expect(rules.get(made?.slug ?? '')?.triggerCondition).toContain('ships')
  },
)

test('a conversation that is open in two views creates only one rule', async () => {
  const { rules, openView } = await openWorld()
  const before = rules.all().length
  const first = await openView({ seed: SEED })
  // Opened before the first view saves, so the second one can learn of the rule only while it is
  // open.
  const second = await openView({ projectId: first.project })
  await first.choose('save')
  expect(second.rule.saveState.commitStatus).toBe('saved_on_demand')
  expect(await second.choose('enable')).toBe('saved_enabled')
  expect(rules.all()).toHaveLength(before + 1)
})

test('an application that ends while it saves a rule does not create a second one afterwards', async () => {
  const { rules, openView, window } = await openWorld()
  const before = rules.all().length
  const killed = await openView({ seed: SEED })
  // The backend does the work, but the promise never resolves, as if the application had ended
  // before the answer came.
  const restart = window.brain.intercept('commitRule', async answer => {
    await answer()
    return new Promise(() => {})
  })
  // Not done with choose, which would wait forever for isSaving to become false.
  killed.rule.confirmRule('save')
  // The interception may go only after the rule is stored; otherwise the commit might not have
  // passed through it yet.
  await waitFor('the rule', () => rules.all().length > before)
  restart()
  const { choose } = await openView({ projectId: killed.project })
  expect(await choose('enable')).toBe('saved_enabled')
  expect(rules.all()).toHaveLength(before + 1)
})

test('a deleted rule is created again, and a rule that cannot be enabled is saved anyway', async () => {
  const { rules, openView, backend } = await openWorld()
  const { choose, rule } = await openView({ seed: SEED })
  await choose('save')
  const saved = rules.all().at(-1)
  // Only the request that enables the rule fails. The rule itself is stored, which is why the
  // state is not stale afterwards.
  backend.faults.plan(AUTO_EXECUTE, { answer: json({}, 500) })
  expect(await choose('enable')).toBe('enable_failed')
  expect(rule.saveState.commitStale).toBe(false)
  // Deleted behind the card's back, so enabling has to notice the loss and create the rule from
  // the draft again.
  rules.delete(saved?.slug ?? '')
  expect(await choose('enable')).toBe('saved_enabled')
  expect(rules.all().at(-1)).toMatchObject({ title: saved?.title, runMode: 'auto_execute' })
})

test('a conversation shows whether its rule is still enabled, and creates a deleted one again', async () => {
  const { rules, openView } = await openWorld()
  const first = await openView({ seed: SEED })
  await first.choose('enable')
  first.close()
  const saved = rules.all().at(-1)
  if (!saved) throw new Error('There is no rule')
  // Written straight to the store, so the conversation still remembers an enabled rule and must
  // ask the backend to learn otherwise.
  rules.set(saved.slug, { ...saved, runMode: 'on_demand' })
  const switchedOff = await openView({ projectId: first.project })
  await expect.poll(() => switchedOff.rule.saveState.commitStatus).toBe('saved_on_demand')
  switchedOff.close()

  rules.delete(saved.slug)
  const deleted = await openView({ projectId: first.project })
  // A null status together with commitStale means that the earlier save no longer counts, and the
  // draft can be saved anew.
  await expect.poll(() => deleted.rule.saveState).toMatchObject({ commitStatus: null, commitStale: true })
  expect(await deleted.choose('enable')).toBe('saved_enabled')
  expect(rules.all().at(-1)).toMatchObject({ title: saved.title, runMode: 'auto_execute' })
})

test('a changed rule is saved once, keeps its mode, and never overwrites changes from elsewhere', async () => {
  const { rules, target, openView, main, loseNextAnswer } = await openWorld()
  const before = rules.all().length
  const first = await openView({ seed: buildEmailRuleEditSeed(target) })
  // The seed already carries the body of the rule, so opening the view does not read it.
  expect(main.callsOf('homeSkillBody')).toEqual([])
  loseNextAnswer()
  expect(await first.choose('save')).toBe('error')
  // The lost save had been carried out, so the second attempt must recognise it. The revision
  // below is therefore 2 and not 3.
  expect(await first.choose('save')).toBeNull()
  expect(first.rule.saveState).toMatchObject({ saved: true, dirty: false })
  const changed = rules.get(target.slug)
  expect(changed).toMatchObject({ revision: 2, runMode: 'auto_execute' })
  // The stored text equals the draft without its outer whitespace, and no rule was added beside
  // the edited one.
  expect([changed?.actionBodyMd, rules.all().length]).toEqual([first.rule.draft?.body?.trim(), before])
  first.close()

  const again = await openView({ projectId: first.project })
  await waitFor('the rule', () => again.rule.saveState.saved)
  expect(again.rule.saveState.dirty).toBe(false)
  again.close()

  // Revision 3 with another text is a change that this conversation did not make, so its draft may
  // no longer replace the rule.
  if (changed) rules.set(target.slug, { ...changed, revision: 3, actionBodyMd: 'Changed elsewhere' })
  const late = await openView({ projectId: first.project })
  await waitFor('the refusal', () => late.rule.problem === 'conflict')
  await late.choose('save')
  expect(rules.get(target.slug)?.actionBodyMd).toBe('Changed elsewhere')
  late.close()

  // An empty body counts as a failed reading, 'unread', and not as a rule without text.
  const stop = main.intercept('homeSkillBody', () => ({ success: true, data: '' }))
  const offline = await openView({ projectId: first.project })
  await waitFor('the failed reading', () => offline.rule.problem === 'unread')
  stop()
  // Puts back the rule as this conversation saved it, so that reading it again finds the draft
  // already saved.
  if (changed) rules.set(target.slug, changed)
  offline.rule.readAgain()
  await waitFor('the rule', () => offline.rule.saveState.saved)
  expect(offline.rule.problem).toBeNull()
})

test('a change that was saved in one view of a conversation is known in the other one', async () => {
  const { target, openView } = await openWorld()
  const first = await openView({ seed: buildEmailRuleEditSeed(target) })
  const second = await openView({ projectId: first.project })
  // Wait until the second view has compared its draft with the stored rule, so that its save
  // starts from a known state.
  await waitFor('the rule', () => second.rule.saveState.dirty)
  await second.choose('save')
  await waitFor('the saved rule', () => first.rule.saveState.saved)
  first.conversation.send('rule Archive every letter about ships')
  await first.conversation.untilIdle()
  // The first view must build on the revision that the second one saved. With the older revision,
  // this save would be a conflict.
  expect(await first.choose('save')).toBeNull()
  expect(first.rule.saveState).toMatchObject({ saved: true, dirty: false })
})

test('a skill of the agent is saved as a whole, and replaces only the last saved text', async () => {
  const { openView, backend } = await openWorld()
  const skills = backend.store.of(ownSkills)
  const [skill] = skills.all()
  if (!skill) throw new Error('The sample has no skills')
  const { slug, markdown: body } = skill
  const about = { slug, body, name: slug, when: '', actions: [], mode: 'on_demand' }
  const target: EmailRuleTarget = { ...about, source: 'sandbox', ownerDorovId: backend.store.user.id }
  const { choose, rule, conversation } = await openView({ seed: buildEmailRuleEditSeed(target) })
  // The empty entry sends nothing and saves the draft from the opening. Each later round must
  // replace the text that the round before has saved.
  for (const change of ['', 'rule Add the tides', 'rule Add the wind']) {
    if (change) conversation.send(change)
    await conversation.untilIdle()
    expect(await choose('save')).toBeNull()
    expect(rule.saveState).toMatchObject({ saved: true, dirty: false })
    // Compared without trimming, unlike the body of a rule, because the whole text of the skill is
    // stored.
    expect(skills.get(slug)?.markdown).toBe(rule.draft?.body)
  }

  const markdown = `${body}\nChanged elsewhere`
  // The stored text now differs from the one last saved here, so the next save must be refused and
  // leave it alone.
  skills.set(slug, { ...skill, markdown })
  conversation.send('rule Add the moon')
  await conversation.untilIdle()
  expect(await choose('save')).toBe('conflict')
  expect(skills.get(slug)?.markdown).toBe(markdown)
})

test('after a failure to save the condition, the next attempt saves only the condition', async () => {
  const { openView, target, agent, main, window } = await openWorld()
  // Without a revision, the body and the condition are saved by separate calls, skillEdit and
  // setSkillTrigger, so one can fail after the other has succeeded.
  const { choose, rule, conversation } = await openView({
    seed: buildEmailRuleEditSeed({ ...target, revision: null }),
  })
  const proposal = { name: target.name, when: 'bills', actions: ['Star it'], body: 'Star it' }
  agent.scenes.push({
    name: 'bills',
    // The card takes its draft from the fenced email_rule block in the agent's answer, which lets
    // the test fix the exact proposal.
    play: turn => turn.say(`Look:\n\`\`\`email_rule\n${JSON.stringify(proposal)}\n\`\`\``),
  })
  conversation.send('bills')
  await conversation.untilIdle()
  main.intercept('skillEdit', () => ({ success: true, data: true }))
  const restore = window.brain.intercept('setSkillTrigger', () => ({
    success: false,
    error: { message: '' },
  }))
  expect(await choose('save')).toBe('error')
  expect(rule.saveState.dirty).toBe(true)
  restore()
  expect(await choose('save')).toBeNull()
  // One call over both attempts: the body was saved the first time, so only the condition is sent
  // again.
  expect(main.callsOf('skillEdit')).toHaveLength(1)
  expect(window.brain.callsOf('setSkillTrigger').at(-1)).toEqual({
    slug: target.slug,
    triggerSummary: 'bills',
  })
})

test('a refused rule is saved once it was changed, even if no receipts can be read', async () => {
  const { openView, backend } = await openWorld()
  const { choose, conversation } = await openView({ seed: SEED })
  backend.faults.plan(COMMIT, { answer: json({}, 400) })
  // Receipts fail as well, so the save after the change cannot depend on looking up what became of
  // the refused one.
  backend.faults.plan(RECEIPT, { answer: json({}, 500) }, 5)
  expect(await choose('save')).toBe('error')
  conversation.send('rule Archive every letter about ships')
  await conversation.untilIdle()
  expect(await choose('save')).toBe('saved_on_demand')
})

test('a change that was not saved does not count as saved because an earlier one had stopped the rule', async () => {
  const { openView, target, backend, window } = await openWorld()
  const { choose, rule, conversation } = await openView({ seed: buildEmailRuleEditSeed(target) })
  // Claims that the change was saved as revision 2 but could not be enabled, without passing the
  // commit on to the backend.
  const stopRule = window.brain.intercept('commitRule', () => ({
    success: true,
    data: { kind: 'enable_failed', slug: target.slug, revision: '2' },
  }))
  backend.faults.plan(AUTO_EXECUTE, { answer: json({}, 500) }, 5)
  await choose('save')
  expect(rule.problem).toBe('enable_failed')
  // From here commits reach the backend, which refuses the next one. The problem must then become
  // 'error' and not stay at 'enable_failed'.
  stopRule()
  backend.faults.plan(COMMIT, { answer: json({}, 400) })
  conversation.send('rule Archive every letter about ships')
  await conversation.untilIdle()
  await choose('save')
  expect(rule.problem).toBe('error')
})

test("a rule keeps its condition if the agent's proposal has none", async () => {
  const { openView, target, agent, rules } = await openWorld()
  const { choose, conversation } = await openView({ seed: buildEmailRuleEditSeed(target) })
  // The empty condition must not erase the stored one, while the body of the same proposal is
  // still taken over.
  const proposal = { name: target.name, when: '', actions: ['Star it'], body: 'Star it' }
  agent.scenes.push({
    name: 'star',
    play: turn => turn.say(`Look:\n\`\`\`email_rule\n${JSON.stringify(proposal)}\n\`\`\``),
  })
  conversation.send('star')
  await conversation.untilIdle()
  expect(await choose('save')).toBeNull()
  expect(rules.get(target.slug)).toMatchObject({
    actionBodyMd: proposal.body,
    triggerCondition: target.when,
  })
})

test('leaving an unsaved rule asks for confirmation', async () => {
  const { openView, shell } = await openWorld()
  shell.enterChat({ seed: SEED })
  const { rule, choose } = await openView({ seed: SEED })
  // Kept to show that opening another project is held back while the question is open: the session
  // stays the same.
  const { sessionKey } = shell
  shell.openProject('other')
  expect([rule.leaving, shell.sessionKey]).toEqual([true, sessionKey])
  rule.stay()
  expect([rule.leaving, shell.chatProjectId]).toEqual([false, null])
  shell.openProject('other')
  // Carries out the navigation that was held back, so the shell now shows 'other'. The call of
  // stay before had dropped it.
  rule.discardRuleAndLeave()
  expect([rule.leaving, shell.chatProjectId]).toEqual([false, 'other'])

  rule.returnToRules()
  expect([rule.leaving, shell.pendingSkillsManager]).toEqual([true, null])
  rule.stay()
  // With the rule saved, the same way back goes through without a question.
  await choose('save')
  rule.returnToRules()
  expect([rule.leaving, shell.pendingSkillsManager]).toEqual([false, ''])
})

test('leaving while a rule is being saved asks only if that fails, and a later failure is reported too', async () => {
  const { openView, shell, backend } = await openWorld()
  shell.enterChat({ seed: SEED })
  const { rule, close } = await openView({ seed: SEED })
  // Tries to leave while the commit is held. Until it is released, the shell must neither ask nor
  // navigate.
  const saveWhileLeaving = async (fault: object, projectId: string) => {
    const held = Promise.withResolvers<void>()
    backend.faults.plan(COMMIT, { heldUntil: held.promise, ...fault })
    rule.confirmRule('save')
    shell.openProject(projectId)
    expect([rule.leaving, shell.chatProjectId]).toEqual([false, null])
    held.resolve()
    await waitFor('the save', () => !rule.isSaving)
  }
  await saveWhileLeaving({ answer: json({}, 400) }, 'first')
  await expect.poll(() => rule.leaving).toBe(true)
  // Gives up the way to 'first', so that only the next attempt decides where the shell goes.
  rule.stay()
  // An empty fault only delays the commit. It succeeds once released, and the shell moves on by
  // itself.
  await saveWhileLeaving({}, 'second')
  await expect.poll(() => shell.chatProjectId).toBe('second')
  expect(rule.leaving).toBe(false)

  backend.faults.plan(AUTO_EXECUTE, { answer: json({}, 500) }, 5)
  rule.confirmRule('enable')
  // The card is gone before the failure arrives, so the failure has to be reported in a toast.
  close()
  await expect.poll(() => useAppToast().toasts.value.at(-1)?.text).toContain('The rule could not be saved')
})

test('a conversation whose beginning is only a summary still knows its rule', async () => {
  const { open, openView } = await openWorld()
  const first = await openView({ seed: SEED })
  first.close()
  const whole = open()
  const isWhole = ref(false)
  const { choose } = await openView(
    { projectId: first.project },
    {
      ...whole,
      messages: computed(() => whole.messages.value.slice(isWhole.value ? 0 : 1)),
      hasOlderMessages: computed(() => !isWhole.value),
      // openView waits for a draft, which depends on the hidden first message. It would time out
      // if the rule chat did not load the older ones.
      async loadOlderMessages() {
        isWhole.value = true
        return null
      },
    },
  )
  expect(await choose('save')).toBe('saved_on_demand')
})

test('the agent receives the draft to create another version, and nothing is saved', async () => {
  const { openView, agent, commits } = await openWorld()
  const { rule, conversation, project } = await openView({ seed: SEED })
  rule.confirmRule('revise')
  await conversation.untilIdle()
  // Read from the agent's side, since the conversation shows a displayText in place of the full
  // prompt.
  const asked = agent.projects.messagesOf(project).findLast(({ role }) => role === 'user')
  const text = `do not save, install or enable anything yourself.\n\n${JSON.stringify(rule.draft)}`
  expect(asked?.content).toEqual([{ type: 'text', text: expect.stringContaining(text) }])
  expect(conversation.messages.value.findLast(({ role }) => role === 'user')?.displayText).toBeTruthy()
  // Asking for another version is recorded in requested, and no commit may be sent for it.
  expect([rule.saveState.requested, commits()]).toEqual([true, 0])
})
