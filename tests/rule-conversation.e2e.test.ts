// A rule for the user's mail, from the agent's proposal to the rule on the server.

import { expect, test } from 'vitest'
import { smartRules } from '#local-backend/agent/rules/smart-rules.ts'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { json } from '#local-backend/answers.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

const SKILLS = '/api/inbox-brain/email-skill'
const COMMIT = `POST ${SKILLS}/rules/commit`
const RECEIPT = `GET ${SKILLS}/rules/receipts/{requestId}`
const REQUEST = 'Star every letter about boats'

/**
 * Opens the agent's home with a single delivered letter, which the card of the proposed rule later
 * shows as a match. The rules come from the server's store, so the tests can compare them with
 * what the screen says.
 */
const openHome = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { store } = screen.app.backend
  store.of(scriptedAgent).conduct.isLifelike = false
  screen.gmail.deliver({ subject: 'A letter about boats' })
  await screen.signIn()
  const agent = agentScreen(screen)
  await agent.open()
  const { page, transcript } = agent
  const button = (name: string) => page().getByRole('button', { name, exact: true })
  const panel = () => page().getByRole('dialog', { name: 'Automations', exact: true })
  return {
    ...agent,
    app: screen.app,
    rules: store.of(smartRules),
    button,
    panel,
    /** Finds a rule in the panel. */
    automation: (name: string) => panel().getByRole('listitem').filter({ hasText: name }).getByRole('button'),
    card: () => transcript().getByRole('region', { name: 'Rule for your mail' }),
    question: () => page().getByRole('alertdialog', { name: 'Leave without saving the rule?' }),
    openPanel: () => button('Automations').click(),
  }
}

test('a rule is saved once although the answer was lost, and a later change does not make another rule', async () => {
  // The rest of the helpers stay in home, while those used most often are taken out by name.
  const { app, page, transcript, open, openPast, ...home } = await openHome()
  const { button, card, question, rules } = home
  await home.openPanel()
  await page().keyboard.type(REQUEST)
  await page().keyboard.press('Enter')
  await card().getByText('A letter about boats').waitFor()
  // The name of the block that carries the proposal must not show up as text in the conversation.
  expect(await transcript().getByText('email_rule').count()).toBe(0)
  expect(await findAccessibilityFaults(page())).toEqual([])

  // An unsaved rule makes the application ask before it leaves the conversation. Staying must keep
  // the card, because the test goes on with it.
  await button('New conversation').click()
  await question().getByRole('button', { name: 'Stay' }).click()

  const before = rules.all().length
  const { faults } = app.backend
  // The server saves the rule, but the answer is lost. The requests for the receipt fail too, so
  // the application cannot find out and has to report a failure.
  faults.plan(COMMIT, { drop: 'after-effect' })
  const reconnect = faults.plan(RECEIPT, { drop: 'before-effect' }, 100)
  await button('Save and let it run').click()
  await card().getByText('The rule could not be saved. Try again.').waitFor()
  // The restart shows that the second attempt is recognised even if the first was made by an
  // earlier process.
  await app.process().quit()
  reconnect()
  await app.startAgain()
  await open()
  await openPast(REQUEST)
  await button('Save and let it run').click()
  await card().getByText('Saved. The rule runs by itself.').waitFor()
  // Relies on new rules being added at the end of the list. One rule after the old ones means that
  // the second attempt did not save another.
  const [made, ...others] = rules.all().slice(before)
  if (!made) throw new Error('There is no new rule')
  expect(others).toEqual([])

  await button('Ask for a change').click()
  await transcript().getByText('What shall I change?').waitFor()
  await page().keyboard.type('rule Archive every letter about trains')
  await page().keyboard.press('Enter')
  await card().getByText('Not saved yet').waitFor()
  // Leaves the change unsaved on purpose. Opened from the panel, the same rule must show it again
  // as not saved.
  await button('Back to home').click()
  await question().getByRole('button', { name: 'Leave' }).click()

  await home.openPanel()
  await home.automation(made.title).click()
  await card().getByText('Not saved yet').waitFor()
  await button('Save changes').click()
  await card().getByText('Your changes are saved.').waitFor()
  // The change replaces the text of the rule under its old slug, so the number of rules stays one
  // above the start.
  expect(rules.all()).toHaveLength(before + 1)
  expect(rules.get(made.slug)?.actionBodyMd).not.toBe(made.actionBodyMd)

  await button('All skills and automations').click()
  const manager = page().getByRole('dialog', { name: 'Skills and automations' })
  await manager.getByText(made.title, { exact: true }).waitFor()
})

// Three ways to fail are tried on one rule of the sample: the panel is closed before the answer,
// the server fails, and the rule is gone. The last line covers them all, because a conversation
// begun by any of them would leave a transcript.
test('no conversation begins about a rule whose panel the user has closed, or that was deleted', async () => {
  const { app, page, transcript, ...home } = await openHome()
  const { faults } = app.backend
  const [rule] = home.rules.all()
  if (!rule) throw new Error('The sample has no rules')
  await home.openPanel()
  const answer = Promise.withResolvers<void>()
  // Names the rule, because `{slug}` would also match the panel's request for "activity".
  faults.plan(`GET ${SKILLS}/${rule.slug}`, { heldUntil: answer.promise })
  await home.automation(rule.title).click()
  // The busy mark shows that the request is under way. Without this wait, Escape could close the
  // panel before the click had any effect.
  await home.automation(rule.title).and(page().locator('[aria-busy=true]')).waitFor()
  await page().keyboard.press('Escape')
  await home.panel().waitFor({ state: 'detached' })
  // The answer arrives after the panel was closed, and must then be ignored.
  answer.resolve()

  await home.openPanel()
  await home.automation(rule.title).waitFor()
  expect(await findAccessibilityFaults(page())).toEqual([])
  // Planned after the panel has listed the rule, so that the failure meets the request that
  // follows the click.
  faults.plan(`GET ${SKILLS}`, { answer: json({}, 500) })
  await home.automation(rule.title).click()
  await home.panel().getByText('The automation could not be opened. Try again.').waitFor()
  // Deletes the rule behind the panel's back. Its row is still there to be clicked, and only the
  // server's answer tells that it is gone.
  home.rules.delete(rule.slug)
  await home.automation(rule.title).click()
  await home.panel().getByText('This automation no longer exists.').waitFor()
  expect(await transcript().count()).toBe(0)
})
