/*
 * Checks what a window can read through the bridge right after a sign-in, and again after a start
 * with the backend closed. The page's own bridge is called directly, without going through the
 * mail screen. Mail and persona are read once online and kept as the expected values, then the
 * same two functions run again offline and must give equal results.
 */
import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { LOGIN_SUCCESS } from '#shared/types/session.ts'
import { startApp } from './support/app/start-app.ts'
import { dataOf } from './support/data-of.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge
declare const window: { firstAccounts: ReturnType<VedovudBridge['mail']['listAccounts']> }

test('a window has its accounts right after a sign-in, and reads mail and persona after a start without a network', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment, sample: { messagesPerMailbox: 30 } })
  // The listener is in place before the sign-in button is pressed, or the success message could be
  // missed. The promise is kept on the window and not returned, because evaluate waits for a
  // returned promise, and this one settles only after the sign-in further down.
  await app.page().evaluate(successKey => {
    window.firstAccounts = new Promise(resolve =>
      vedovudBridge.auth.onLoginStatus(({ key }) => {
        if (key === successKey) resolve(vedovudBridge.mail.listAccounts())
      }),
    )
  }, LOGIN_SUCCESS)
  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')
  expect(await app.page().evaluate(() => window.firstAccounts)).toMatchObject({
    data: expect.arrayContaining([expect.objectContaining({ platform: 'gmail' })]),
  })
  await app
    .page()
    .evaluate(() => vedovudBridge.mail.kickoffAggregateSync({ folderKey: 'inbox', force: true }))

  const readNewestMail = () =>
    app.page().evaluate(async () => {
      const { mail } = vedovudBridge
      const accounts = await mail.listAccounts()
      // A failed answer turns into empty values here and does not throw, so the caller has to
      // check that something was really read.
      const accountId = (accounts.success && accounts.data[0]?.id) || ''
      const list = await mail.listWindowRead({ op: 'reload', accountId, folderId: 'INBOX' })
      const ids = list.success ? list.data.emails.map(({ id }) => id) : []
      const opened = await mail.openEmail({ accountId, emailId: ids[0] ?? '' })
      return { ids, body: opened.success ? opened.data.email.htmlBody || opened.data.email.textBody : null }
    })
  const readPersona = async () => {
    const { persona, fetchedAt } = await dataOf(
      app.page().evaluate(() => vedovudBridge.emailBrain.getCached()),
    )
    // A missing persona is passed on as a falsy value, which waitFor can tell from one that has
    // arrived.
    return persona && { persona, fetchedAt }
  }
  const learned = await waitFor('the persona', readPersona)
  expect(learned.persona.status).toBe('ready')
  const online = await readNewestMail()
  // Without these two checks the comparison after the restart could succeed with two empty
  // results.
  expect(online.ids.length).toBeGreaterThan(5)
  expect(online.body).toBeTruthy()

  await app.process().quit()
  await app.backend.close()
  await app.startAgain()
  expect(await readNewestMail()).toEqual(online)
  // Includes fetchedAt, so a persona that was fetched anew would not pass as the kept one.
  expect(await readPersona()).toEqual(learned)
})
