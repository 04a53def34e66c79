import { expect, test } from 'vitest'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { answerConsent } from './support/bind-mailbox.ts'
import { openLink } from './support/desktop/user-desktop.ts'
import { dataOf } from './support/mailbox/open-mail-calls.ts'
import { findSecrets, readFiles } from './support/written-texts.ts'

// What the page's own functions see.
declare const vedovudBridge: VedovudBridge

test('a service that the user allows in the browser shows at once, and a refused key is written nowhere', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { app } = screen
  const page = app.page()
  const listNames = async () => {
    const { customTools } = await dataOf(page.evaluate(() => vedovudBridge.nativeAgent.connectorsList()))
    return customTools.map(({ name }) => name)
  }
  const changed = Promise.withResolvers<readonly string[]>()
  await page.exposeFunction('noteChange', () => changed.resolve(listNames()))
  await page.evaluate('void vedovudBridge.nativeAgent.onConnectorsChanged(() => noteChange())')

  const catalogue = await dataOf(page.evaluate(() => vedovudBridge.nativeAgent.connectorsCatalog()))
  const oauthUrl = catalogue.find(({ name }) => name === 'notion')?.oauthUrl ?? ''
  await dataOf(page.evaluate(given => vedovudBridge.nativeAgent.connectorsOpenOAuth(given), { oauthUrl }))
  const link = await answerConsent(await screen.browser.nextPage(), 'Allow')
  await openLink(app, link.href)
  expect(await changed.promise).toEqual(['Google Drive', 'SharePoint', 'Notion'])

  const secret = 'wrong-4f9a77c0e1d25b'
  const login = { connector: 'airtable', credentials: { api_key: secret } }
  expect(
    await page.evaluate(given => vedovudBridge.nativeAgent.connectorsConnectLight(given), login),
  ).toEqual({
    success: false,
    error: { message: 'Airtable does not accept "…"' },
  })
  await app.process().quit()
  const files = readFiles(app.userDataFolder)
  expect(findSecrets(files, ['nativeAgentConnectorsConnectLight failed'])).not.toEqual([])
  expect(findSecrets(files, [secret])).toEqual([])
  expect(app.process().output()).not.toContain(secret)
})
