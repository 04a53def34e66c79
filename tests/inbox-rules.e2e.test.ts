// Rules for the user's mailbox, from the agent's proposal to the filters at the mail provider.

import { expect, test } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { json } from '#local-backend/answers.ts'
import { missingPermissions } from '#local-backend/mail/accounts.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen, type MailScreen } from './support/app/mail-screen.ts'
import { waitFor } from './support/wait-for.ts'

const CREATE = 'POST /api/vu-zodar/inbox-rules/batch-create'

/**
 * Gathers the parts of the agent's conversation that both tests use. The locators are looked up
 * anew at each use, but they belong to the page they were made from, so the first test calls this
 * again after the restart.
 */
const conversationOf = (screen: MailScreen) => {
  const { open, ask, box, transcript } = agentScreen(screen)
  return {
    open,
    ask,
    box,
    card: transcript().getByRole('region', { name: 'Rules for your mailbox' }),
    receipts: transcript().locator('.receipt'),
  }
}

// Follows one proposal of five rules: three are created, two are left out, and both facts must
// survive a kill of the app and reach the agent with the next prompt.
test('the selected rules are created once, and the agent is told, also after a kill', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1, isLifelike: true })
  const { app } = screen
  const agent = app.backend.store.of(scriptedAgent)
  agent.conduct.isLifelike = false
  await screen.signIn()

  const first = conversationOf(screen)
  await first.open()
  await first.ask('inbox rules')
  const ticks = first.card.getByRole('checkbox', { name: 'Create this rule' })
  // The last rule has a warning, so it is not chosen by default.
  await expect
    .poll(async () => Promise.all((await ticks.all()).map(box => box.isChecked())))
    .toEqual([true, true, true, true, false])
  expect(await findAccessibilityFaults(app.page())).toEqual([])
  // What the user has started to write stays.
  await first.box().fill('only the invoices')
  await first.card.getByRole('button', { name: 'Ask for a change' }).click()
  expect(await first.box().inputValue()).toMatch(/^Change these rules: \n+only the invoices$/)
  // Of the four rules that were chosen by default, this leaves three, which is the number on the
  // button below.
  await ticks.nth(1).uncheck()
  const answered = Promise.withResolvers<void>()
  // Holds the answer back until the promise resolves, so that the second press surely falls into
  // the time when the first request is still open.
  app.backend.faults.plan(CREATE, { heldUntil: answered.promise })
  const create = first.card.getByRole('button', { name: 'Create 3 rules' })
  await create.press('Enter')
  await app.backend.requests.waitFor(CREATE)
  await create.press('Enter')
  answered.resolve()
  const receipt = first.receipts.getByText('3 rules created in Gmail')
  await receipt.waitFor()
  // The second press must not have sent a request, since that could create the same rules twice.
  expect(app.backend.requests.to(CREATE)).toHaveLength(1)

  await app.process().kill()
  await app.startAgain()
  // The window opens where the user left it.
  const second = conversationOf(screen)
  await app.page().getByRole('button', { name: 'inbox rules' }).click()
  await second.receipts.getByText('3 rules created in Gmail').waitFor()
  // One was unticked by the test, the other was never chosen because of its warning.
  await second.receipts.getByText('2 rules left out').waitFor()
  expect(await second.receipts.count()).toBe(1)
  await second.ask('hello')
  const [project] = agent.projects.list()
  // The first prompt by the user asked for the rules, so the one at index 1 is the greeting sent
  // after the restart. It is undefined until the prompt has arrived, which keeps the wait going.
  const told = await waitFor('the next prompt', () => {
    const prompts = agent.projects.messagesOf(project?.id ?? '').filter(({ role }) => role === 'user')
    return prompts[1]?.session_state
  })
  const rules = String(told.extension_prompt)
    .split('\n')
    .filter(line => line.startsWith('- {'))
  // The agent hears about all five rules, including the two left out, and in the order of the
  // proposal.
  expect(rules).toHaveLength(5)
  expect(rules[2]).toContain('Deliveries')
  expect(rules[3]).toContain('Invoices')
})

// Uses the same card for all failures: after each of them the button must still work, so that the
// user can try again without a new proposal.
test('a failed click says why, and the browser opens if a permission is missing', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 1, isLifelike: true })
  const { app, browser, gmail } = screen
  app.backend.store.of(scriptedAgent).conduct.isLifelike = false
  await screen.signIn()
  const { open, card, ask, receipts } = conversationOf(screen)
  await open()
  await ask('inbox rules')
  const create = card.getByRole('button', { name: 'Create 4 rules' })
  const refuse = (status: number, body: object) => ({ answer: json(body, status) })
  // Each row holds the planned answer, how often it is given, and the text that the card must
  // show. The last row is a success by its status, but it reports on r1 alone although four rules
  // were sent, so the app can claim neither success nor failure.
  for (const [fault, times, text] of [
    [refuse(409, {}), 1, 'Other rules are still being created in this mailbox.'],
    [refuse(503, {}), 2, 'Rules cannot be created right now.'],
    [refuse(400, { error_code: 'INVALID_RULE', rule_id: 'r2' }), 1, 'These rules were not accepted.'],
    [refuse(400, { error_code: 'UNSUPPORTED_PROVIDER' }), 1, 'This mailbox cannot have rules like these.'],
    [refuse(200, { results: [{ id: 'r1' }] }), 1, 'It is not clear whether that worked.'],
  ] as const) {
    app.backend.faults.plan(CREATE, fault, times)
    await create.click()
    await card.getByRole('alert').getByText(text).waitFor()
    // Just the answer that names r2 puts a note on a single rule. Its text is the one that starts
    // with These, so one note is expected there and none in the other rows.
    expect(await card.getByText('Your mailbox does not accept this rule.').count()).toBe(
      text.startsWith('These') ? 1 : 0,
    )
  }
  // A receipt stands for rules that exist, so none of the failures may leave one.
  expect(await receipts.count()).toBe(0)

  // From here on the backend treats the permission for rules as missing, until the list is emptied
  // below.
  app.backend.store.of(missingPermissions).set(gmail.accountId, ['rules'])
  await create.click()
  await card.getByRole('button', { name: 'Allow in browser' }).click()
  const consentPage = new URL(await browser.nextPage())
  expect([consentPage.pathname, consentPage.searchParams.get('scopes')]).toEqual([
    '/api/oauth/google/incremental',
    'gmail,rules',
  ])
  // The note appears on the four chosen rules. The fifth was not part of the request.
  expect(await card.getByText('Your mailbox has not allowed this rule.').count()).toBe(4)
  app.backend.store.of(missingPermissions).set(gmail.accountId, [])
  // After the permission is there, the same card creates the rules with a second click.
  await create.click()
  await receipts.getByText('4 rules created in Gmail').waitFor()
})
