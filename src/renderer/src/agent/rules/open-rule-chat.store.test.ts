/*
 * Opens rules of the sample backend through `useRuleOpening` and checks the target that the chat
 * seed then carries, or that no chat begins. `openRules` prepares the user, an effect scope and
 * the stores. The tests then intercept or hold single server calls, to place a change, a failure
 * or the end of the scope between the steps of a read.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { smartRules } from '#local-backend/agent/rules/smart-rules.ts'
import { ownSkills } from '#local-backend/ai/brain/own-skills.ts'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openConversations } from '#tests/support/store/open-conversations.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { useVelmoraSkills } from '../skills-store.ts'
import { useRuleOpening } from './open-rule-chat.ts'
import { parseEmailRuleTarget } from './seed-lines.ts'

const openRules = async () => {
  const { main, window, backend } = await openConversations()
  const user = useInternalUser()
  await waitFor('the user', () => user.dogfoodLoaded)
  user.isDogfood = true
  const rules = backend.store.of(smartRules)
  const invoices = rules.get('invoices')
  if (!invoices) throw new Error('The sample has no such rule')
  // `useRuleOpening` registers a dispose handler, which needs an active scope. Stopping the scope
  // has the same effect as closing the calling component.
  const scope = effectScope()
  afterUse(() => scope.stop())
  // This `onOpen` begins at once, so the chat has been entered by the time `openRule` resolves.
  const opening = scope.run(() => useRuleOpening({ onOpen: begin => begin() }))
  if (!opening) throw new Error('The scope has ended')
  const shell = useNativeAgentShellStore()
  return {
    main,
    window,
    backend,
    rules,
    invoices,
    opening,
    shell,
    leave: () => scope.stop(),
    /** Returns the rule of the new conversation, if one has begun. */
    target: () => parseEmailRuleTarget(shell.chatSeed),
  }
}
const INVOICES = { source: 'email', slug: 'invoices' } as const

test("a change starts from the server's version of the rule, and its revision is never newer than its text", async () => {
  const { main, rules, invoices, opening, shell, target } = await openRules()
  // The text is requested after the list with the revision has been read. Changing the rule before
  // `answer()` therefore gives the new text with the old revision: "Newer" with 1, while the
  // server already has 2.
  main.intercept('homeSkillBody', answer => {
    rules.set(invoices.slug, { ...invoices, revision: invoices.revision + 1, actionBodyMd: 'Newer' })
    return answer()
  })
  await opening.openRule(INVOICES)
  expect(target()).toMatchObject({
    ...INVOICES,
    name: invoices.title,
    when: invoices.triggerCondition,
    body: 'Newer',
    mode: 'auto_run',
    revision: String(invoices.revision),
  })
  expect([shell.view, shell.chatSeedDisplay]).toEqual(['chat', invoices.title])
  expect(shell.chatSeedCreateSessionState).toMatchObject({ skills_writable: false, creator_mode: false })
})

test('a skill of the agent is read from its owner', async () => {
  const { backend, opening, target } = await openRules()
  const [skill] = backend.store.of(ownSkills).all()
  if (!skill) throw new Error('The sample has no skills')
  const skills = useVelmoraSkills()
  // The owner is looked up in the loaded skills. Before they have arrived, the result would be
  // "missing".
  await waitFor('the skills', () => skills.customSkillsLoaded)
  await opening.openRule({ source: 'sandbox', slug: skill.slug })
  expect(target()).toMatchObject({ ownerDorovId: backend.store.user.id, body: skill.markdown, when: '' })
})

test('no conversation begins if the rule cannot be read, is gone, or is no longer needed', async () => {
  const { main, window, rules, opening, shell, leave } = await openRules()
  const refuse = () => ({ success: false, error: { message: 'No' } })
  // A refused list and a blank text both count as "network". Only a list that arrives without the
  // slug means "missing", and then the text is not requested.
  const endRefusal = window.brain.intercept('getSkills', refuse)
  await opening.openRule(INVOICES)
  expect(opening.problem).toBe('network')
  endRefusal()
  const endBlank = main.intercept('homeSkillBody', () => ({ success: true, data: ' ' }))
  await opening.openRule(INVOICES)
  expect(opening.problem).toBe('network')
  endBlank()
  await opening.openRule({ source: 'email', slug: 'no-such-rule' })
  expect(opening.problem).toBe('missing')

  // Holding the answer keeps the read open, so its intermediate state can be checked: the earlier
  // "missing" is cleared and the rule is marked as opening.
  const held = main.holdNext('homeSkillBody')
  const opened = opening.openRule(INVOICES)
  await held.answered
  expect([opening.problem, opening.opening]).toEqual([null, INVOICES])
  // The scope must end before the answer is released. The read then completes normally, but its
  // result is dropped and the view stays "home".
  leave()
  held.release()
  await opened
  expect([shell.view, rules.get('invoices')?.revision]).toEqual(['home', 1])
})
