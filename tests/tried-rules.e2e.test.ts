/*
 * Starts a trial of rules on a hundred sent messages, closes the dialog while the first requests
 * hang, and opens it again to see the run come to its end. The backend's count of evaluation
 * requests tells what was asked twice and what was not.
 */
import { expect, test } from 'vitest'
import { startMailScreen } from './support/app/mail-screen.ts'

const SIMULATION = '/api/vu-zodar/send-check/simulation'
const EVALUATE = `POST ${SIMULATION}/evaluate` as const

test('rules are tried on a hundred sent messages, three at a time, until the dialog closes', async () => {
  const { app } = await startMailScreen({ messagesPerMailbox: 300 })
  const page = app.page()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const { requests, faults } = app.backend
  const countChecks = () => requests.to(EVALUATE).length

  for (const name of ['Mara Ellison', 'Settings', 'Internal', 'Rules']) await button(name).click()
  await button('Try on sent mail').click()
  const simulation = page.getByRole('dialog', { name: 'Try on sent mail' })
  await simulation.getByRole('spinbutton', { name: 'Messages' }).fill('100')

  // The held answers keep the run at its first three requests, with none of them counted yet,
  // while the dialog closes.
  const held = Promise.withResolvers<void>()
  faults.plan(EVALUATE, { heldUntil: held.promise }, 3)
  await button('Start a new run').click()
  await requests.waitFor(EVALUATE, 3)
  await simulation.getByText('0 of 100 checks').waitFor()
  await page.keyboard.press('Escape')
  await simulation.waitFor({ state: 'detached' })
  held.resolve()
  await button('Try on sent mail').click()
  await simulation.getByText('100 of 100 messages checked').waitFor()
  // The three answers of the closed dialog do not count, so their messages are asked for again: 3
  // + 100 = 103.
  expect(countChecks()).toBe(103)

  await page.keyboard.press('Escape')
  await button('Try on sent mail').click()
  await simulation.getByText('100 of 100 messages checked').waitFor()
  // A finished run is shown again without a new request.
  expect(countChecks()).toBe(103)
})
