/*
 * Opens the forward dialog twice, once with a working server and once after a restart in which the
 * server's lists never arrive. The first pass is what gives the app something to remember, so it
 * has to finish before the process quits. The same helper runs both times, so the second pass must
 * find the same channel and person.
 */
import { test } from 'vitest'
import { startMailScreen } from './support/app/mail-screen.ts'

const SERVERS = 'GET /api/digital-employee/servers'

test('channels and people of the team chat show at once after a restart, before the server has answered', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  const dialog = () => app.page().getByRole('dialog', { name: 'Forward to Dezarud' })
  const option = (text: string) => dialog().getByRole('option').filter({ hasText: text }).first()
  const findInDialog = async () => {
    await screen.lines().first().click()
    await screen.readingPane().getByRole('button', { name: 'Forward', exact: true }).click()
    await app.page().getByRole('menuitem', { name: 'Forward to Dezarud' }).click()
    await option('Reading room').waitFor()
    await dialog().getByRole('combobox').fill('grace')
    await option('Grace Adeyemi').waitFor()
  }
  await findInDialog()

  await app.process().quit()
  // Never settles, so the planned requests stay open without an answer or an error.
  const heldUntil = new Promise<void>(() => {})
  // The high count also covers repeated requests; with a single plan, a retry would get a real
  // answer.
  for (const route of [SERVERS, `${SERVERS}/{id}/member-search`] as const)
    app.backend.faults.plan(route, { heldUntil }, 1000)
  await app.startAgain()
  await findInDialog()
})
