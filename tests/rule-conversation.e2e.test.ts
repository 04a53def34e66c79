// A rule for the user's mail, from the agent's proposal to what the server follows.

import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { smartRules } from '#local-backend/assistant/rules/smart-rules.ts'
import { buildEmailRuleCreatorSeed } from '#renderer/agent/rules/rule-seeds.ts'
import type { ChatStart } from '#renderer/agent/shell/chat.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'

const RULES = '/api/inbox-brain/email-skill/rules'
const COMMIT = `POST ${RULES}/commit`
const RECEIPT = `GET ${RULES}/receipts/{requestId}`
const REQUEST = 'Star every letter about boats'

test('a rule whose answer was lost is saved once, and the user does not leave it by accident', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 0 })
  const { app, gmail } = screen
  const { faults, store } = app.backend
  store.of(scriptedAgent).conduct.isLifelike = false
  gmail.deliver({ subject: 'A letter about boats' })
  await screen.signIn()
  const { page, open, ask, transcript } = agentScreen(screen)
  await open()
  const button = (name: string) => page().getByRole('button', { name, exact: true })
  const card = transcript().getByRole('region', { name: 'Rule for your mail' })
  const start: ChatStart = { seed: buildEmailRuleCreatorSeed(REQUEST), displayText: REQUEST }
  await page().evaluate(
    `document.querySelector('#app').__vue_app__.config.globalProperties.$pinia._s
      .get('nativeAgentShell').enterChat(${JSON.stringify(start)})`,
  )
  await card.getByText('A letter about boats').waitFor()
  expect(await transcript().getByText('email_rule').count()).toBe(0)
  expect(await findAccessibilityFaults(page())).toEqual([])

  await button('New conversation').click()
  const question = page().getByRole('alertdialog', { name: 'Leave without saving the rule?' })
  await question.getByRole('button', { name: 'Stay' }).click()

  const rules = store.of(smartRules)
  const before = rules.all().length
  faults.plan(COMMIT, { drop: 'after-effect' })
  const reconnect = faults.plan(RECEIPT, { drop: 'before-effect' }, 100)
  await button('Save and let it run').click()
  await card.getByText('The rule could not be saved. Try again.').waitFor()
  reconnect()
  await button('Save and let it run').click()
  await card.getByText('Saved. The rule runs by itself.').waitFor()
  expect(rules.all()).toHaveLength(before + 1)

  await button('Ask for a change').click()
  await transcript().getByText('What shall I change?').waitFor()
  await ask('rule Archive every letter about boats')
  await card.getByText('Not saved yet').waitFor()
  await button('New conversation').click()
  await question.getByRole('button', { name: 'Leave' }).click()
  await card.waitFor({ state: 'detached' })
  expect(rules.all()).toHaveLength(before + 1)
})
