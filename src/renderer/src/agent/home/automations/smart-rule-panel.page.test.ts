/*
 * Runs the automations panel in a browser page against a bridge whose answers each test controls.
 * `openPanel` mounts the panel behind `isOpen`, while the request text and the chosen agent live
 * outside it, so both outlast closing. The tests swap the answers between two openings, then check
 * visible text, focus and the shell store, which receives the finished request as the seed of a
 * conversation.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref, shallowRef } from 'vue'
import { useInternalUser } from '#renderer/core/internal-user.ts'
import { setDogfoodPref } from '#renderer/core/preferences/dogfood-preferences.ts'
import type { SkillSchedule } from '#shared/types/agent-home.ts'
import type { DezarudChatAgent } from '#shared/types/dezarud.ts'
import type { EmailSkill } from '#shared/types/email-brain.ts'
import type { RuleActivityPage } from '#shared/types/email-rules.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { exampleSkill } from '#tests/support/page/example-skill.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useNativeAgentShellStore } from '../../agent-shell-store.ts'
import { parseEmailRuleAgent } from '../../rules/seed-lines.ts'
import SmartRulePanel from './smart-rule-panel.vue'

/**
 * `as const` keeps `success` as the literal `true`, which tells this answer apart from a failure
 * by type.
 */
const success = <Data>(data: Data) => ({ success: true, data }) as const
const failure = { success: false, error: { message: 'No' } } as const

const skillNamed = (displayName: string, more: Partial<EmailSkill> = {}): EmailSkill =>
  exampleSkill(displayName.toLowerCase(), { displayName, ...more })
/**
 * Has a schedule, although an inactive one, and its row still reads "By schedule". Digest has
 * neither schedule nor trigger, so it reads "On request If — Then Digest", with its own name in
 * place of a description.
 */
const BILLS = skillNamed('Bills', {
  triggerSummary: 'a bill comes in',
  description: 'forward it',
  autoExecute: true,
  schedule: { isActive: false } as SkillSchedule,
})
/**
 * The tests look for this `id` and `displayName` again in the seed of the conversation.
 */
const DESK: DezarudChatAgent = {
  id: 'agent_drawing_desk',
  serverId: 'srv',
  serverSlug: 'studio',
  serverName: 'Studio',
  displayName: 'Drawing desk',
  description: '',
  runtime: 'cloud',
  status: '',
}

/**
 * Opens the panel only once the preference and the user are known. The returned `server` and
 * `isOpen` let a test change an answer and then open the panel again.
 */
const openPanel = async ({ canDelegate = false, isAgentFeatureOn = true } = {}) => {
  await page.viewport(900, 700)
  // `getSkills` reads this property at every call, so assigning to it changes the next load. The
  // wide type also admits a failure or a promise.
  const server = { skills: success([BILLS, skillNamed('Digest')]) as object }
  // A mock, so that a test can replace a single answer or check that no request was made.
  const listRuleActivity = vi.fn(() => success({ dezarudDelegation: canDelegate } as RuleActivityPage))
  openPageBridge({
    emailBrain: { getSkills: () => server.skills as never, listRuleActivity },
    nativeAgent: {
      dezarudChatAgents: () => success({ ownerId: 'ada', agents: [DESK] }),
      homeSkillBody: () => success('Forward it'),
    },
    config: { setDogfoodPref: () => true },
    userCenter: { getInfo: () => ({ isDogfood: true }) as UserCenterInfo },
  })
  // Held here and not in the panel, because the panel is destroyed each time it closes.
  const isOpen = ref(false)
  const agent = shallowRef<DezarudChatAgent | null>(null)
  // Connects both models by hand. Reading the store and the refs during rendering makes the panel
  // render again when it changes one of them.
  const open = (shell: ReturnType<typeof useNativeAgentShellStore>) =>
    h(SmartRulePanel, {
      request: shell.automationRequest,
      'onUpdate:request': (text: string) => {
        shell.automationRequest = text
      },
      agent: agent.value,
      'onUpdate:agent': (chosen: DezarudChatAgent | null) => {
        agent.value = chosen
      },
      onClose() {
        isOpen.value = false
      },
    })
  // While `isOpen` is false, nothing is rendered. Each opening therefore mounts a new panel, which
  // loads its data again.
  showComponent({ setup: () => () => isOpen.value && open(useNativeAgentShellStore()) })
  await setDogfoodPref('vedovud-dezarud-agent-enabled', isAgentFeatureOn)
  const user = useInternalUser()
  // The user's details arrive asynchronously through `getInfo`. Opening earlier could mount the
  // panel while `isDogfood` is still false.
  await expect.poll(() => user.isDogfood).toBe(true)
  isOpen.value = true
  return { server, listRuleActivity, isOpen, shell: useNativeAgentShellStore() }
}

/**
 * Waits until the dialog has left the page, so that the next opening cannot find elements of the
 * old one.
 */
const closePanel = async () => {
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => page.getByRole('dialog').query()).toBeNull()
}
/**
 * Matches only the start, because the accessible name goes on with the trigger and the action, as
 * in "Bills By schedule …". The name goes into the pattern unescaped, so it must be free of
 * special characters.
 */
const row = (name: string) => page.getByRole('button', { name: new RegExp(`^${name}`) })

test('each automation shows when it runs, and known ones stay if they cannot be loaded again', async () => {
  const { server, isOpen } = await openPanel()
  await expect
    .element(row('Bills'))
    .toHaveAccessibleName('Bills By schedule If a bill comes in Then forward it')
  await expect.element(row('Digest')).toHaveAccessibleName('Digest On request If — Then Digest')
  await closePanel()
  // The second opening fails to load, so the row for Bills can only come from what the first one
  // loaded.
  server.skills = failure
  isOpen.value = true
  await expect.element(page.getByText('Your automations could not be loaded.')).toBeVisible()
  await expect.element(row('Bills')).toBeVisible()
  // Unlike a failure, a successful empty answer does replace the known automations.
  server.skills = success([])
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByText('What runs on your mail will appear here.')).toBeVisible()
  // The click put the focus on "Try again". If that button goes away with the error, the focus
  // must not fall out of the dialog.
  await expect.poll(() => page.getByRole('dialog').element().contains(document.activeElement)).toBe(true)
})

test("the chosen team's agent is kept when the panel closes, and is passed on to the conversation", async () => {
  const { server, shell, isOpen } = await openPanel({ canDelegate: true })
  await page.getByRole('button', { name: /^Choose the agent/ }).click()
  await page.getByRole('button', { name: /^Drawing desk/ }).click()
  await expect.element(page.getByRole('button', { name: /^Choose the agent.*Drawing desk$/ })).toHaveFocus()
  await closePanel()
  // Stays unresolved while the user types and presses Enter, which makes the loading state last as
  // long as the test needs it.
  const skills = Promise.withResolvers<object>()
  server.skills = skills.promise
  isOpen.value = true
  const field = page.getByRole('textbox', { name: 'What should happen with your mail by itself?' })
  await field.fill('Measure every plan')
  // It is not known yet whether the agent may run the rule.
  await userEvent.keyboard('{Enter}')
  // The first Enter must neither close the panel nor switch to the conversation.
  expect([isOpen.value, shell.view]).toEqual([true, 'home'])
  skills.resolve(success([]))
  await expect.element(page.getByRole('button', { name: 'Work out the details' })).toBeEnabled()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => isOpen.value).toBe(false)
  // The conversation displays just the typed words, while the agent travels in `chatSeed`, from
  // which `parseEmailRuleAgent` reads it back.
  expect([shell.view, shell.chatSeedDisplay]).toEqual(['chat', 'Measure every plan'])
  expect(parseEmailRuleAgent(shell.chatSeed)).toEqual({ id: DESK.id, displayName: DESK.displayName })
})

test("a rule cannot be sent while it is unknown whether its team's agent may run it", async () => {
  const { listRuleActivity, shell, isOpen } = await openPanel({ canDelegate: true })
  await page.getByRole('button', { name: /^Choose the agent/ }).click()
  await page.getByRole('button', { name: /^Drawing desk/ }).click()
  await closePanel()
  // Fails one call only, so "Try again" gets the usual answer that permits delegation. It is set
  // after the first opening, which needed that permission to offer the agent.
  listRuleActivity.mockReturnValueOnce(failure as never)
  isOpen.value = true
  await page.getByRole('textbox').fill('Measure every plan')
  const retry = page.getByRole('button', { name: 'Try again' })
  await expect.element(retry).toBeVisible()
  const begin = page.getByRole('button', { name: 'Work out the details' })
  await expect.element(begin).toBeDisabled()
  await retry.click()
  await begin.click()
  await expect.poll(() => shell.view).toBe('chat')
  expect(parseEmailRuleAgent(shell.chatSeed)?.id).toBe(DESK.id)
})

test("the focus moves to the request when the team's agent is removed before its permission is known", async () => {
  const { server, isOpen } = await openPanel({ canDelegate: true })
  const choice = page.getByRole('button', { name: /^Choose the agent/ })
  await choice.click()
  await page.getByRole('button', { name: /^Drawing desk/ }).click()
  await closePanel()
  // Never settles, so the permission stays unknown until the test ends.
  server.skills = new Promise(() => {})
  isOpen.value = true
  await choice.click()
  await page.getByRole('button', { name: /^Vedovud Agent/ }).click()
  // After choosing Drawing desk, the focus returns to the choice button. Here it has to land in
  // the text field instead.
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

test("without the feature, there is no request whether a team's agent may run a rule", async () => {
  // The server would permit delegation here, so the preference alone has to prevent the request.
  const { listRuleActivity, shell } = await openPanel({ canDelegate: true, isAgentFeatureOn: false })
  // Waits for a loaded row first. Right after opening, the check below could pass merely because
  // no request had been made yet.
  await expect.element(row('Bills')).toBeVisible()
  expect(listRuleActivity).not.toHaveBeenCalled()
  await page.getByRole('textbox').fill('Star bills')
  await closePanel()
  expect(shell.automationRequest).toBe('Star bills')
})
