// Works with a Gmail inbox of 100,000 messages besides the other mailboxes: loads and scrolls it to its end,
// follows the changes of another mail program, and reads the same mail after a kill without a network.

import { deepStrictEqual, ok } from 'node:assert'
import type { Page } from 'playwright'
import type { RemoteListRequest } from '#shared/types/mail-lists.ts'
import type { HeldMessage, SecondClient } from '#tests/support/mail-servers/second-client.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { waitForEqualCache } from './compare-cache.ts'
import { readLists } from './folders.ts'
import { runScenario, type World } from './world.ts'

const INBOX_SIZE = Number(process.env.SOAK_MESSAGES ?? 100_000)
/** How long a change may take to appear. Longer than the pause between two checks for IMAP mail. */
const FOLLOW_LIMIT_MS = 75_000

const report = async (what: string, work: () => Promise<unknown>): Promise<void> => {
  const startMs = performance.now()
  await work()
  console.log(`${what}: ${((performance.now() - startMs) / 1000).toFixed(2)} s`)
}

/** Finds the line of a message's conversation. It matches nothing while the message is not cached yet. */
const findLine = ({ app, query }: World, { id }: HeldMessage) => {
  const [row] = query<{ threadId: string | null }>(
    'SELECT thread_id AS threadId FROM emails WHERE id = ?',
    id,
  )
  return app.page().locator(`[data-row-key$="${row?.threadId ?? id}"]`)
}

/**
 * Finds the message of the last line. This need not be the oldest one, because a conversation is sorted by
 * its newest message.
 */
const findLastLine = ({ query }: World, newestFirst: readonly HeldMessage[]): HeldMessage => {
  const rows = query<{ id: string; threadId: string }>('SELECT id, thread_id AS threadId FROM emails')
  const threadIds = new Map(rows.map(({ id, threadId }) => [id, threadId]))
  const lines = Map.groupBy(newestFirst, ({ id }) => threadIds.get(id))
  ok(!lines.has(undefined), 'The cache lacks messages')
  const last = [...lines.values()].at(-1)?.[0]
  ok(last)
  return last
}

/** Opens the inbox at this position in the sidebar, where the inbox of all accounts comes first. */
const openInbox = (page: Page, position: number) =>
  page.locator('nav').getByText('Inbox', { exact: true }).nth(position).click()

const loadAllPages = async ({ callMail }: World, { accountId }: SecondClient): Promise<void> => {
  let pageToken: string | null = null
  do {
    const request: RemoteListRequest = {
      accountId,
      folderId: 'INBOX',
      limit: 100,
      ...(pageToken && { pageToken }),
    }
    const page = await callMail('listFromNetwork', request)
    if (!page.success) throw new Error(page.error.message)
    pageToken = page.data.pageToken
  } while (pageToken)
}

const scrollTo = (world: World, message: HeldMessage, top: number) =>
  waitFor('the message to show', async () => {
    await world.app
      .page()
      .getByRole('treegrid')
      .evaluate((region, top) => region.scrollTo({ top }), top)
    return findLine(world, message).isVisible()
  })

const followOtherProgram = async (world: World, provider: string, client: SecondClient) => {
  const [inboxId = ''] = client.folderIds
  const knownIds = new Set((await client.list(inboxId)).map(({ id }) => id))
  await client.deliver(inboxId)
  const message = (await client.list(inboxId)).find(({ id }) => !knownIds.has(id))
  ok(message)
  const follow = (what: string, condition: () => Promise<boolean>) =>
    report(`${provider}, ${what}`, () => waitFor(what, condition, FOLLOW_LIMIT_MS))

  await follow('a delivery shows', () => findLine(world, message).isVisible())
  const line = findLine(world, message)
  const countUnread = () => line.and(world.app.page().locator('.is-unread, .is-unread *')).count()
  ok(await countUnread())
  await client.toggleRead(message)
  await follow('it shows as read', async () => (await countUnread()) === 0)
  await client.remove(message)
  await follow('it is gone', () => line.isHidden())
}

await runScenario({ messagesPerMailbox: 200, gmailInboxSize: INBOX_SIZE }, async world => {
  const { app, clients, imapLine, callMail } = world
  const { gmail } = clients
  const messages = await gmail.list('INBOX')
  const [newest] = messages
  ok(newest)

  await openInbox(app.page(), 0)
  for (const [provider, client] of Object.entries(clients)) await followOtherProgram(world, provider, client)
  await report(`All pages of ${messages.length} messages`, () => loadAllPages(world, gmail))
  const oldest = findLastLine(world, messages)
  const scrollToOldest = () => scrollTo(world, oldest, 1e9)
  await report('From the click to its first line', async () => {
    await openInbox(app.page(), 1)
    await findLine(world, newest).waitFor()
  })
  await report('To the oldest', scrollToOldest)
  await scrollTo(world, newest, 0)
  await followOtherProgram(world, 'gmail, all cached', gmail)
  console.log(await waitForEqualCache(world))

  const readEverything = async () => {
    const opened = await callMail('openEmail', { accountId: gmail.accountId, emailId: newest.id })
    ok(opened.success)
    return { lists: await readLists(world), body: opened.data.email.htmlBody || opened.data.email.textBody }
  }
  const before = await readEverything()
  await app.process().kill()
  imapLine.cutAfter(0)
  for (const route of ['GET /{...path}', 'POST /{...path}'] as const)
    app.backend.faults.plan(route, { drop: 'before-effect' }, Infinity)
  await report('Killed, and started without a network, to the first line', async () => {
    await app.startAgain()
    await findLine(world, newest).waitFor()
  })
  deepStrictEqual(await readEverything(), before)
  await openInbox(app.page(), 1)
  await report('To the oldest', scrollToOldest)
})
