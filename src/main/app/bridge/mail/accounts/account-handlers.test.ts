/*
 * Runs the account handlers against a mailbox and a local backend whose routes can be held back or
 * made to fail. Each test builds its own world with createHandlers and chooses when the mailbox
 * opens, because the answers before the opening are part of what is checked. A fault is planned on
 * a route before the call that is to meet it. The expectations read both the answers to the window
 * and the state that the mailbox keeps.
 */
import { expect, test } from 'vitest'
import { json, ok, refusal } from '#local-backend/answers.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { createMailbox, USER } from '#tests/support/mailbox/open-mailbox.ts'
import { accountHandlers } from './account-handlers.ts'

const WINDOW = {} as PlatformWindow
const ACCOUNTS_ROUTE = 'GET /api/vu-zodar/mailbox/accounts'

const createHandlers = async () => {
  const world = await createMailbox({ messagesPerMailbox: 5 })
  world.service.markSessionRestoreComplete()
  return { ...world, handlers: accountHandlers({ emailApi: world.api, mailService: world.service }) }
}

test('a list that is requested before the mailbox has opened waits for the accounts, but not for the server if they are stored', async () => {
  const { service, handlers, backend, config } = await createHandlers()
  // Set beforehand, so that the false at the end of this part shows that the mark was cleared
  // along the way.
  config.markLastMailboxRemovedInApp(USER)
  const begun = Promise.withResolvers<void>()
  service.expectOpening(begun.promise)
  const early = handlers.listAccounts(WINDOW, { includeFolders: true })
  // Lets pending promise callbacks run, so the early call is already waiting when the opening
  // begins.
  await new Promise(setImmediate)
  void service.openForUser(USER)
  begun.resolve()
  const listed = await early
  const accounts = service.listKnownAccounts()
  expect(accounts[0]?.folders?.primary).not.toHaveLength(0)
  expect(listed).toEqual({ success: true, data: accounts })
  expect(config.didRemoveLastMailboxInApp(USER)).toBe(false)

  await service.close()
  // This promise never settles, so the list below can only come from what the first opening
  // stored.
  backend.faults.plan(ACCOUNTS_ROUTE, { heldUntil: new Promise(() => undefined) }, 9)
  void service.openForUser(USER)
  const stored = await handlers.listAccounts(WINDOW, {})
  // Without includeFolders the handler removes the key itself, so the check is for a missing key
  // and not for an empty value.
  expect(stored.success && stored.data.map(account => 'folders' in account)).toEqual(
    accounts.map(() => false),
  )
})

test('"no accounts" is returned only when the server has said so, and then to every window', async () => {
  const { handlers, backend, open, pushes } = await createHandlers()
  expect(await handlers.listAccounts(WINDOW, {})).toMatchObject({ error: { message: 'mailbox_not_open' } })
  // The refusal stands until endFault. Meanwhile the list is an error, while the refresh still
  // gives data, which says that nothing was refreshed.
  const endFault = backend.faults.plan(ACCOUNTS_ROUTE, { answer: refusal(400, 'Out of order') }, 9)
  await open()
  expect(await handlers.listAccounts(WINDOW, {})).toMatchObject({
    error: { message: 'accounts_unavailable' },
  })
  expect(await handlers.refreshAccounts()).toMatchObject({ data: { refreshed: false } })

  endFault()
  backend.faults.plan(ACCOUNTS_ROUTE, { answer: json({ status: 0, accounts: [] }) })
  expect(await handlers.refreshAccounts()).toMatchObject({ data: { refreshed: true } })
  // Emptied after the refresh, so the last check sees only the pushes that the list call causes.
  pushes.length = 0
  expect(await handlers.listAccounts(WINDOW, {})).toEqual({ success: true, data: [] })
  expect(pushes).toEqual([{ name: 'onAccountsUpdated', payload: { accounts: [], source: 'server' } }])
})

test("the lists follow the server's category setting until the mailbox closes, and the queue follows the browser's network state", async () => {
  const { service, mailbox, handlers, open } = await createHandlers()
  expect(await handlers.getUnifiedCategorySettings()).toMatchObject({
    error: { message: 'mailbox_not_open' },
  })
  await open()
  await handlers.updateUnifiedCategorySettings(WINDOW, { enabled: true })
  expect(mailbox.unifiedCategoriesEnabled).toBe(true)
  await service.close()
  await open()
  // Reopening alone does not bring the setting back; asking for the settings does.
  expect(mailbox.unifiedCategoriesEnabled).toBe(false)
  await handlers.getUnifiedCategorySettings()
  expect(mailbox.unifiedCategoriesEnabled).toBe(true)

  await mailbox.longPollService?.stop()
  await handlers.sendOpsNavigatorStatus(WINDOW, false)
  expect(await handlers.opsGetNetworkState()).toMatchObject({ data: { state: 'offline' } })
})

test('an earlier answer about the categories does not undo the latest choice', async () => {
  const { mailbox, handlers, backend, open } = await createHandlers()
  await open()
  const settingsRoute = 'GET /api/vu-zodar/settings'
  const { promise: heldUntil, resolve: release } = Promise.withResolvers<void>()
  // Counts the requests made so far, because opening may already have asked for the settings; the
  // wait below is for one more.
  const askedBefore = backend.requests.to(settingsRoute).length
  backend.faults.plan(settingsRoute, { heldUntil, answer: ok({ settings: {} }) })
  const earlier = handlers.getUnifiedCategorySettings()
  await backend.requests.waitFor(settingsRoute, askedBefore + 1)
  await handlers.updateUnifiedCategorySettings(WINDOW, { enabled: true })
  // Released only after the update has finished, so the older answer, which holds no setting,
  // arrives last and must leave the choice at true.
  release()
  await earlier
  expect(mailbox.unifiedCategoriesEnabled).toBe(true)
})
