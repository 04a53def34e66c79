/*
 * Checks that a scrolled inbox keeps its rows in place when mail arrives, and that it drops a
 * conversation that vanished from the server without a report. For the second part the requests
 * for changes hang, so the deletion has to come out in another way. The cached rows are also made
 * older, directly in the database that the running application uses.
 */
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import { startApp, type TestApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { CHANGES_ROUTE } from './support/mailbox/open-sync.ts'

/**
 * This promise never settles, so a request held by it stays open.
 */
const FOR_EVER = { heldUntil: new Promise(() => undefined) }

/** Makes the cache older, because a comparison with the server leaves new rows alone. */
const ageCache = ({ userDataFolder, backend }: TestApp): void => {
  // The application has this file open too, so the statement waits up to 5 s for a lock.
  const file = join(userCacheDir(userDataFolder, backend.store.user.id), 'offline-mail.db')
  using connection = new DatabaseSync(file, { timeout: 5000 })
  connection.exec(`UPDATE emails SET cached_at = '2020-01-01T00:00:00.000Z'`)
}

test('a scrolled list does not move when mail arrives, and drops a conversation whose deletion was not reported', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment, sample: { messagesPerMailbox: 400 } })
  const page = app.page()
  const gmail = app.backend.store.of(mailboxes).of('gmail')
  const grid = page.getByRole('treegrid')
  const lineOf = (threadId: string | null) => grid.locator(`[data-row-key="${threadId}"]`)
  const scrollBy = (pixels: number) => grid.evaluate((region, top) => region.scrollBy({ top }), pixels)

  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')
  // More than 15 rows, so that the one at index 14 exists below.
  await expect.poll(() => grid.locator('.mail-row').count()).toBeGreaterThan(15)

  await scrollBy(600)
  const threadId = await grid.locator('.mail-row').nth(14).getAttribute('data-row-key')
  const place = await lineOf(threadId).boundingBox()
  const readOffset = () => grid.evaluate(region => region.scrollTop)
  const offset = await readOffset()
  gmail.deliver()
  // The offset grows by what was added above, while the same row must keep its exact place on the
  // screen.
  await expect.poll(readOffset).toBeGreaterThan(offset)
  expect(await lineOf(threadId).boundingBox()).toEqual(place)

  // Has to be planned before the removal, or the change could still be reported.
  app.backend.faults.plan(CHANGES_ROUTE, FOR_EVER, 1000)
  for (const { id } of gmail.messages.filter(message => message.threadId === threadId)) gmail.remove(id)
  ageCache(app)
  await scrollBy(150)
  await lineOf(threadId).waitFor({ state: 'detached' })
})
