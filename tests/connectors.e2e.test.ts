/*
 * Checks which services the agent's "Connectors" panel offers, and what happens when they are
 * connected and disconnected. Both tests use one running app, kept in world, which openConnectors
 * starts together with a server for crash reports. The first test closes the panel after each
 * round, so the second can open it afresh. The second quits the app in order to search its files,
 * so a test that needs the app has to come before it.
 */
import { beforeAll, expect, test } from 'vitest'
import { ok, refusal } from '#local-backend/answers.ts'
import type { Endpoint } from '#local-backend/router.ts'
import { findAccessibilityFaults } from './support/app/accessibility.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { answerConsent } from './support/bind-mailbox.ts'
import { startCrashServer } from './support/crash-server.ts'
import { openLink } from './support/desktop/user-desktop.ts'
import { waitFor } from './support/wait-for.ts'
import { findSecrets, readFiles } from './support/written-texts.ts'

const ALLOWLIST: Endpoint = 'GET /api/payment/connectors_allowlist'
const CONNECT: Endpoint = 'POST /api/oauth/{connector}/connect'
const REVOKE: Endpoint = 'GET /api/oauth/{connector}/revoke'
/** The local backend refuses keys that begin with "wrong", and repeats them in its answer. */
const KEY = 'wrong-4f9a77c0e1d25b'

const openConnectors = async () => {
  // The crash server comes first because the app receives its address as an environment variable
  // at the start.
  const crashes = await startCrashServer()
  const screen = await createMailScreen({ messagesPerMailbox: 1 }, { VEDOVUD_CRASH_ADDRESS: crashes.address })
  await screen.signIn()
  const agent = agentScreen(screen)
  await agent.open()
  const dialog = (name: string) => agent.page().getByRole('dialog', { name, exact: true })
  const panel = dialog('Connectors')
  return {
    ...screen,
    agent,
    crashes,
    dialog,
    panel,
    // The state of a service is part of the button's name, as in "Connect Notion", "Connecting…
    // Notion" and "Connected Notion". Waiting for a name therefore waits for that state.
    cardButton: (name: string) => panel.getByRole('button', { name, exact: true }),
    async open(): Promise<void> {
      await agent.page().getByRole('button', { name: 'Add', exact: true }).click()
      await agent.page().getByRole('menuitem', { name: 'Connectors' }).click()
      await panel.getByRole('listitem').first().waitFor()
    },
  }
}

let world: Awaited<ReturnType<typeof openConnectors>>

beforeAll(async () => {
  world = await openConnectors()
})

test('services are offered only if the organization is known to allow them', async () => {
  const { app, agent, panel, open } = world
  const { faults } = app.backend
  // A ban on everything, an explicit but empty list and a failed request must all lead to the same
  // six entries.
  for (const answer of [
    ok({ tool_ids: ['deny_all'] }),
    ok({ tool_ids: [], is_explicit_allowlist: true }),
    refusal(500, 'unavailable'),
  ]) {
    faults.plan(ALLOWLIST, { answer })
    await open()
    const names = await panel.getByRole('listitem').getByRole('heading').allTextContents()
    expect(names.toSorted()).toEqual([
      'Gmail',
      'Google Calendar',
      'Google Drive',
      'Outlook Mail',
      'SharePoint',
      'Tide tables',
    ])
    await agent.page().keyboard.press('Escape')
    // Without this wait, the next round could read the entries of the panel that is still closing.
    await panel.waitFor({ state: 'detached' })
  }
})

test('services are connected in the browser or by a key, which is stored nowhere, and those of a mailbox stay', async () => {
  const { app, browser, agent, crashes, dialog, panel, cardButton, open } = world
  const { backend } = app
  const page = agent.page()
  await agent.ask('Good morning')
  await agent.untilAnswered()
  await open()

  await cardButton('Connect Notion').click()
  await cardButton('Connecting… Notion').waitFor()
  // The consent page yields a link, and the app has to open it before the card changes from
  // "Connecting…" to "Connected".
  const link = await answerConsent(await browser.nextPage(), 'Allow')
  await openLink(app, link.href)
  await cardButton('Connected Notion').waitFor()
  expect(await findAccessibilityFaults(page)).toEqual([])

  await cardButton('Connect Airtable').press('Enter')
  const form = dialog('Connect Airtable')
  await form.getByLabel('API key').and(page.locator(':focus')).waitFor()
  await page.keyboard.type(KEY)
  await page.keyboard.press('Enter')
  await form.getByText('Airtable does not accept "…"').waitFor()
  // One request in the list means that the key was sent once, and that Notion was connected
  // without this route.
  expect(backend.requests.to(CONNECT).map(request => request.json())).toEqual([
    { credentials: { api_key: KEY } },
  ])
  expect(await findAccessibilityFaults(page)).toEqual([])
  // The timer throws outside the evaluated call, so the error stays uncaught in the page instead
  // of failing the test. It happens while the form is open, when a report could carry the key
  // along.
  await page.evaluate(`setTimeout(() => { throw new Error('A fault while the key is there') })`)
  await waitFor('the report of the fault', () => crashes.reports.length > 0)
  await page.keyboard.press('Escape')
  await form.waitFor({ state: 'detached' })
  // The form was opened from this button, so the focus has to return to it when Escape closes the
  // form.
  await cardButton('Connect Airtable').and(page.locator(':focus')).waitFor()

  await cardButton('Connected Notion').click()
  await cardButton('Connect Notion').waitFor()
  // Gmail comes with a mailbox, so its card leads to the settings instead of disconnecting. The
  // single revoke request below, for Notion, confirms it.
  await cardButton('Connected Gmail').click()
  await dialog('Gmail belongs to your mailboxes').getByRole('button', { name: 'Open mailboxes' }).click()
  await dialog('Settings').locator(':focus').waitFor()
  expect(await panel.isVisible()).toBe(false)
  expect(backend.requests.to(REVOKE).map(({ path }) => path)).toEqual(['/api/oauth/notion/revoke'])

  // Waits for the usage event here, because a quit does so only for a moment.
  await waitFor('the usage event', () =>
    backend.trackedEvents.some(({ event_name: name }) => name === 'agent_connector_install_failed'),
  )
  await app.process().quit()
  const files = readFiles(app.userDataFolder)
  // Proves that the search finds text which was written. If the files were empty or unread, the
  // search for the key would succeed without meaning anything.
  expect(findSecrets(files, ['nativeAgentConnectorsConnectLight failed'])).not.toEqual([])
  const reported = [
    { place: 'the terminal', text: app.process().output() },
    { place: 'the usage events', text: JSON.stringify(backend.trackedEvents) },
    { place: 'a crash report', text: crashes.reports.join() },
  ]
  expect(findSecrets([...files, ...reported], [KEY])).toEqual([])
})
