/*
 * Follows the unread count of one Gmail folder through the bridge while another client changes it,
 * then marks the folder read and kills the app before the server has answered. readCounts combines
 * the folder list with the local overrides. The held request keeps the server's own count
 * unchanged, so a zero before the restart has to come from the app. After the restart the pending
 * job must reach the server, and a forced refresh must still give zero.
 */
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { findFolderById } from '#shared/mail/folder-tree.ts'
import { startApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { MARK_ALL_READ_ROUTE } from './support/mailbox/open-badges.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

test('a folder’s count follows a second client, and its "mark all read" survives a kill', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment, sample: { messagesPerMailbox: 0 } })
  const { store, faults, requests } = app.backend
  const gmail = store.of(mailboxes).of('gmail')
  const folder = { accountId: gmail.accountId, folderId: 'Label_work' }
  gmail.addFolder({ id: folder.folderId, name: 'Work', wellKnownName: null, parentId: null })
  const deliver = () => gmail.deliver({ folderIds: [folder.folderId] })
  // The three deliveries are unread, which gives the first badge of 3. The tuple type lets the
  // first message be used without a check for undefined.
  const [first] = [deliver(), deliver(), deliver()] as const

  /** Returns nothing while the counts change. A window then keeps its badge. */
  const readCounts = async () => {
    const [accounts, masked] = await app
      .page()
      .evaluate(() =>
        Promise.all([
          vedovudBridge.mail.listAccounts({ includeFolders: true }),
          vedovudBridge.mail.maskedFolderUnread(),
        ]),
      )
    if (!accounts.success || !masked.success) return undefined
    const account = accounts.data.find(({ id }) => id === folder.accountId)
    const override = masked.data.overrides.find(({ folderId }) => folderId === folder.folderId)
    // An override goes before the folder's own count. With ?? an override of 0 still wins, which
    // is the case after marking everything read.
    return override?.unread ?? findFolderById(account, folder.folderId)?.unreadCount
  }
  const readBadge = () => waitFor('the badge', readCounts)
  // Keeps asking until the number matches, whereas readBadge takes the first count it gets. The
  // latter is used where the badge must already be right.
  const waitForBadge = (count: number) =>
    waitFor(`a badge of ${count}`, async () => (await readCounts()) === count)

  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')
  await waitForBadge(3)
  // The folder is passed as an argument, because the function runs in the page and cannot see
  // variables of the test.
  await app.page().evaluate(shown => vedovudBridge.mail.updateFolder(shown), folder)
  await app.page().evaluate(shown => vedovudBridge.mail.setActiveFolder(shown), folder)
  // Changes the message at the mail service, as a second client would, so the count must fall from
  // 3 to 2 without an action in the window.
  gmail.update(first.id, { unread: false })
  await waitForBadge(2)

  // The promise never settles, so this request stays unanswered until the app is killed.
  faults.plan(MARK_ALL_READ_ROUTE, { heldUntil: new Promise(() => undefined) })
  const answers = await app
    .page()
    .evaluate(
      shown =>
        Promise.all([
          vedovudBridge.mail.markFolderRead({ ...shown, accountId: 'gmail-nobody@example.org' }),
          vedovudBridge.mail.markFolderRead(shown),
        ]),
      folder,
    )
  // An unknown account is refused, while the real one is accepted although the server has not
  // answered yet.
  expect(answers).toMatchObject([{ error: { message: 'account_not_registered' } }, { data: true }])
  expect(await readBadge()).toBe(0)
  // The kill must come after the request has gone out, so that it interrupts a job under way.
  await requests.waitFor(MARK_ALL_READ_ROUTE)

  await app.process().kill()
  await app.startAgain()
  expect(await readBadge()).toBe(0)
  // Reads the messages at the service. One that is still unread passes if it lies outside the
  // folder.
  await waitFor('the job to be done', () =>
    gmail.messages.every(({ unread, folderIds }) => !unread || !folderIds.includes(folder.folderId)),
  )
  // A forced refresh fetches the counts anew, so a zero here no longer rests on the local override
  // alone.
  const refreshed = await app.page().evaluate(() => vedovudBridge.mail.refreshUnreadCounts({ force: true }))
  expect([refreshed.success, await readBadge()]).toEqual([true, 0])
})
