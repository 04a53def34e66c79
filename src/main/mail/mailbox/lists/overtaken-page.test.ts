// Tests pages of a folder that are on their way while the change feed brings something newer.

import { expect, test, vi } from 'vitest'
import type { Mailbox } from '#local-backend/mail/mailbox.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import { folderOf, openQuietMailbox } from '#tests/support/mailbox/listed-mail.ts'
import { markFolderDueNow } from '../../sync/outlook/due-folders.ts'
import { listFromRemote } from './remote-page.ts'

const NOW = { bypassThrottle: true }

/** Opens an account whose inbox is live. The cache knows nothing of the trash. */
const openAccount = async (provider: Mailbox['provider']) => {
  const world = await openQuietMailbox()
  const server = world.mail.of(provider)
  const { syncManager, storage } = world.stores()
  const { accountId } = server
  const inboxId = folderOf(world.mailbox, accountId, 'inbox').folderId
  const trash = folderOf(world.mailbox, accountId, 'trash')
  // The inbox is synced before a test starts, so that later changes reach the cache as news and
  // not as part of a first sync.
  await syncManager.updateFolder(accountId, inboxId, NOW)

  // Makes the next page of a folder arrive out of date. The page is read from the server first,
  // then the change is made and synced, and then the old page is handed to its caller.
  const overtakeNextPage = (folderId: string, change: () => void) => {
    const { api } = world.mailbox
    const { listEmails } = api
    const spy = vi.spyOn(api, 'listEmails').mockImplementation(async request => {
      const page = await listEmails(request)
      // Pages of other folders pass through and leave the spy in place for the one that is meant.
      if (request.folderId !== folderId) return page
      // Restored before the sync below, whose own listings would otherwise come back into this
      // mock and make the change again.
      spy.mockRestore()
      change()
      markFolderDueNow(syncManager.context, accountId, 'deleteditems')
      // Awaited before the old page is returned, so the cache has the newer state by the time the
      // page is stored.
      await syncManager.updateFolder(accountId, inboxId, { ...NOW, rerunAfterInFlight: true })
      return page
    })
  }
  // Delivers without an event, so that the cache does not hear of the message and first meets it
  // in the page under test.
  const deliverUnnoticed = (folderIds: readonly string[], unread = true) =>
    server.withoutEvents(() => server.deliver({ folderIds, unread })).id
  return { ...world, server, syncManager, storage, inboxId, trash, overtakeNextPage, deliverUnnoticed }
}

test.each([
  ['gmail', 'an older page'],
  ['outlook', 'an older page'],
  ['outlook', 'a first sync'],
] as const)('at %s, %s undoes no change that has overtaken it', async (provider, pull) => {
  const { mailbox, server, syncManager, storage, inboxId, trash, overtakeNextPage, deliverUnnoticed } =
    await openAccount(provider)
  const deliver = () => deliverUnnoticed([trash.folderId])
  // One message for each kind of change: a new read state, a removal and a move. The overtaken
  // page still shows the three as unread mail in the trash.
  const [read, removed, moved] = [deliver(), deliver(), deliver()]
  overtakeNextPage(trash.folderId, () => {
    server.update(read, { unread: false })
    server.remove(removed)
    server.update(moved, { folderIds: [inboxId] })
  })
  // Both ways fetch the trash through the mocked listEmails. Without that call the change would
  // not be made, and the expectations below would fail.
  if (pull === 'an older page') await listFromRemote(mailbox, trash)
  else await syncManager.updateFolder(trash.accountId, trash.folderId, NOW)

  // Storing the page as it came would mark the first message unread, bring back the second and
  // file the third in the trash again.
  expect(await storage.getEmail(read)).toMatchObject({ unread: false })
  expect(await storage.getEmail(removed)).toBeNull()
  expect(await storage.getFoldersForEmail(moved)).not.toContain(trash.folderId)
  // A pull watches the feed while its page is on the way. A watch left behind would stay in the
  // shared context, so listFromRemote binds its own with `using`, which also ends it when the
  // request throws.
  expect(syncManager.context.feedWatches.size).toBe(0)
})

test('an older page of the archive files Gmail mail without any label, also when it is starred meanwhile', async () => {
  const { mailbox, server, storage, overtakeNextPage, deliverUnnoticed } = await openAccount('gmail')
  // Delivered as read and without a folder, because Gmail's unread state is itself a label. The
  // page then has nothing that names a folder, and fetchPage files such mail under the folder it
  // was asked for.
  const [plain, starred] = [deliverUnnoticed([], false), deliverUnnoticed([], false)]
  overtakeNextPage(GMAIL_SYNTHETIC_ARCHIVE_ID, () => server.update(starred, { starred: true }))
  await listFromRemote(mailbox, { accountId: server.accountId, folderId: GMAIL_SYNTHETIC_ARCHIVE_ID })

  expect(await storage.getFoldersForEmail(plain)).toEqual([GMAIL_SYNTHETIC_ARCHIVE_ID])
  // The star gives the message a label after the page was read. It must add to the archive, not
  // replace it.
  expect((await storage.getFoldersForEmail(starred)).toSorted()).toEqual([
    'STARRED',
    GMAIL_SYNTHETIC_ARCHIVE_ID,
  ])
})

test.each(['an older page', 'a first sync'] as const)(
  'a draft that is saved while %s of Drafts is on its way keeps its new recipients and text',
  async pull => {
    const { mailbox, clock, server, syncManager, storage } = await openAccount('outlook')
    const drafts = folderOf(mailbox, server.accountId, 'drafts')
    const draft = server.withoutEvents(() => server.deliver({ folderIds: [drafts.folderId], unread: false }))
    const { api } = mailbox
    const { listEmails } = api
    vi.spyOn(api, 'listEmails').mockImplementation(async request => {
      const page = await listEmails(request)
      const email = page.emails.find(({ id }) => id === draft.id)
      // The draft is saved after the server has answered and before the caller sees the page,
      // which therefore holds the older recipients and text.
      if (email) {
        const saved = { ...email, to: ['ann@post.example'], htmlBody: '<p>Newest</p>' }
        await storage.setEmail(saved, [drafts.folderId], { extrasMode: 'overwrite' })
        await storage.confirmDraftUpsert(null, draft.id, null)
        // Puts the end of the request a minute after the save. listFromRemote stamps drafts with
        // the time at which it asked; a stamp taken on arrival would be later than the save.
        clock.advance(60_000)
      }
      return page
    })
    if (pull === 'an older page') await listFromRemote(mailbox, drafts)
    else await syncManager.updateFolder(drafts.accountId, drafts.folderId, NOW)
    expect(await storage.getEmail(draft.id)).toMatchObject({
      to: ['ann@post.example'],
      htmlBody: '<p>Newest</p>',
    })
  },
)

test('a draft that is saved while the change feed reports its last save keeps its newest text', async () => {
  const { mailbox, clock, server, syncManager, storage } = await openAccount('outlook')
  const drafts = folderOf(mailbox, server.accountId, 'drafts')
  const draft = server.withoutEvents(() => server.deliver({ folderIds: [drafts.folderId], unread: false }))
  // Drafts is marked as due before the sync, so that the sync asks for its changes.
  const update = () => {
    markFolderDueNow(syncManager.context, drafts.accountId, 'drafts')
    return syncManager.updateFolder(drafts.accountId, drafts.folderId, NOW)
  }
  await update()
  // The same id with a new subject is an earlier save of the draft, which the change feed has yet
  // to report.
  server.deliver({ ...draft, subject: 'Saved before' })
  const { api } = mailbox
  const { fetchChanges } = api
  let isTold = false
  vi.spyOn(api, 'fetchChanges').mockImplementation(async request => {
    const page = await fetchChanges(request)
    const email = page.added.find(({ id }) => id === draft.id)
    if (!email) return page
    // Without a network from now on, nothing reports the last save.
    if (isTold) return { ...page, added: [] }
    isTold = true
    // Built from the reported row, so the two saves differ in their subject alone. The feed's page
    // goes back with "Saved before" when "Saved last" is already stored.
    const saved = { ...email, subject: 'Saved last' }
    await storage.setEmail(saved, [drafts.folderId], { extrasMode: 'overwrite' })
    await storage.confirmDraftUpsert(null, draft.id, null)
    clock.advance(60_000)
    return page
  })
  await update()
  // Tells two failures apart: a feed that did not report the draft, and a report that overwrote
  // the last save. The subject below would be wrong in both cases.
  expect(isTold).toBe(true)
  expect(await storage.getEmail(draft.id)).toMatchObject({ subject: 'Saved last' })
})
