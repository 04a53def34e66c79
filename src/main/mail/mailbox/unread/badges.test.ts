/*
 * Compares the unread badges that the client shows with counts worked out independently in the
 * tests. The first test drives random changes against a model of where each letter lies and
 * whether it is unread; the others play through single races, clock changes and deletions with
 * fixed numbers. The last four turn to Outlook folders that are filled from the server, and check
 * that the stored list has neither gaps nor losses. Changes go through the ops service or are made
 * on the server as another device would, and a pull or a refresh of the counts then brings both
 * sides together.
 */
import { expect, test, vi } from 'vitest'
import { ok } from '#local-backend/answers.ts'
import { computedAtOf } from '#main/mail-api/accounts/unread-counts.ts'
import type { ProviderKind } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from '#shared/mail/folder-ids.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { COUNTS_ROUTE, openBadges, openImapBadges } from '#tests/support/mailbox/open-badges.ts'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { listFromRemote } from '../lists/remote-page.ts'
import { markFolderReadViaOps } from './folder-read.ts'

const STEPS = Number(process.env.VEDOVUD_BADGE_STEPS ?? 60)
/**
 * The subjects are unique because they serve as the keys of the model, and the id of a message is
 * looked up by its subject.
 */
const SUBJECTS = Array.from({ length: 8 }, (_, n) => `Letter ${n}`)

/** The place of a message, as the user has left it. */
type Place = { folderId: string; unread: boolean }

const countUnread = (places: Iterable<Place>, folderId: string): number =>
  [...places].filter(place => place.unread && place.folderId === folderId).length

const openOnBackend = async (provider: 'gmail' | 'outlook') => {
  const opened = await openBadges()
  const server = opened.mail.of(provider)
  // The inbox must come first, since the random test starts all letters in the first folder. The
  // archive is kept apart, so that random moves do not choose it as a target.
  const folderIds = [server.folderId('inbox'), server.folderId('spam'), server.folderId('trash')]
  const archiveId = provider === 'gmail' ? GMAIL_SYNTHETIC_ARCHIVE_ID : server.folderId('archive')
  for (const subject of SUBJECTS) server.deliver({ subject })
  return { ...opened, accountId: server.accountId, folderIds, archiveId }
}

const openOnDovecot = async () => {
  const opened = await openImapBadges()
  const client = await opened.connectOtherClient()
  for (const [n, subject] of SUBJECTS.entries())
    await client.append('INBOX', `Message-ID: <${n}@mail.test>\r\n${plainMessage(subject)}`)
  return { ...opened, folderIds: ['INBOX', 'Junk', 'Trash'], archiveId: 'Archive' }
}

test.each<ProviderKind>(['gmail', 'outlook', 'imap'])(
  'at %s every badge follows random changes, whatever counts and account lists arrive',
  async provider => {
    // A failure message names the seed. Setting it in the environment repeats the same random
    // choices; otherwise the clock supplies one below a million.
    const seed = Number(process.env.VEDOVUD_BADGE_SEED ?? Date.now() % 1_000_000)
    const random = seededRandom(seed)
    const opened = await (provider === 'imap' ? openOnDovecot() : openOnBackend(provider))
    const { accountId, folderIds, archiveId, api, service } = opened
    const { opsService: ops } = opened.stores()
    const [inboxId = ''] = folderIds
    const watched = [...folderIds, archiveId]
    await opened.pull(accountId, ...watched)

    // The model: eight unread letters in the inbox. The same place objects are later put into
    // `onTheirWay`, so a change to one is seen through both collections.
    const places = new Map<string, Place>(SUBJECTS.map(each => [each, { folderId: inboxId, unread: true }]))
    const history: string[] = []
    /** Messages that are being moved. Unread ones count in their new folder only once the server has moved them. */
    const onTheirWay = new Set<Place>()
    // Checks each badge against a range. If the model has 5 unread letters in a folder and 2 of
    // them are still being moved there, the badge may show 3 to 5. With nothing on its way both
    // bounds meet and the number must be exact. The folder that a letter has left gets no
    // allowance: it must stop counting it at once.
    const expectBadges = async (step: string): Promise<void> => {
      history.push(step)
      for (const folderId of watched) {
        const shown = await opened.badgeOf(accountId, folderId)
        const most = countUnread(places.values(), folderId)
        const failure = `${folderId}, seed ${seed}: ${history.slice(-12).join(', ')}`
        expect(shown, failure).toBeLessThanOrEqual(most)
        expect(shown, failure).toBeGreaterThanOrEqual(most - countUnread(onTheirWay, folderId))
      }
    }
    // Sends the held operations and waits for their end. The set is cleared last, because from
    // then on the badges must match the model exactly.
    const settle = async (): Promise<void> => {
      await ops.flushHeldOps()
      await opened.untilSettled()
      onTheirWay.clear()
    }

    // Snapshots to be replayed later. Each list starts with one entry, so that there is something
    // to pick before the first settled step adds more.
    const earlierCounts = [await api.getUnreadCounts()]
    const earlierLists = [await api.listAccounts({ includeFolders: true })]
    const arrivals = {
      'fresh counts': () => settle().then(opened.refreshCounts),
      async 'old counts'() {
        // The device counts IMAP mail itself, so those counts are never old.
        if (provider === 'imap') await settle()
        const counts = random.pick(earlierCounts)
        // The old numbers keep the time at which they were computed. At Gmail and Outlook they can
        // arrive while newer changes are still pending, and the badges must not fall back to them.
        opened.planCounts(counts, computedAtOf(counts))
        return opened.refreshCounts()
      },
      'old accounts': async () => service.registerAccounts(random.pick(earlierLists)),
    }

    // Makes one random change through the ops service and the same change in the model, then
    // returns a label for the history. It expects a letter that is not on its way.
    const change = async (subject: string, place: Place): Promise<string> => {
      const sql = 'SELECT id FROM emails WHERE account_id = ? AND subject = ?'
      const message = { accountId, emailId: String(opened.query(sql, accountId, subject)[0]) }
      const sourceFolder = place.folderId
      // Half of the changes to inbox letters are archivings. Of these, 30 % stay and the rest are
      // undone, after a check of the badges in between.
      if (sourceFolder === inboxId && random.chance(0.5)) {
        const { opIds } = await ops.archive({ ...message, sourceFolder })
        place.folderId = archiveId
        onTheirWay.add(place)
        if (random.chance(0.3)) return 'archive'
        await expectBadges(`archive ${subject}`)
        // An IMAP removal can be undone only while it is held.
        if (provider !== 'imap' && random.chance()) await settle()
        expect(await ops.undoRemoval({ kind: 'archive', opIds })).toMatchObject({ ok: true })
        place.folderId = sourceFolder
        // An undone letter must count in the inbox at once, so it loses the allowance for moves.
        // If the removal has already settled, the set is empty and this does nothing.
        onTheirWay.delete(place)
        return 'undo'
      }
      if (random.chance(0.4)) {
        // Flips the state: an unread letter is marked read, a read one unread. The letter does not
        // join `onTheirWay`, because its badge has to follow immediately.
        await ops.markRead({ ...message, isRead: place.unread })
        place.unread = !place.unread
        return place.unread ? 'unread' : 'read'
      }
      const targetFolderId = random.pick(folderIds.filter(id => id !== sourceFolder))
      await ops.move({ ...message, sourceFolder, targetFolderId })
      place.folderId = targetFolderId
      onTheirWay.add(place)
      return `move from ${sourceFolder.slice(-8)} to ${targetFolderId.slice(-8)}`
    }

    for (let step = 0; step < STEPS; step++) {
      // Settling is forced when all letters are on their way, as the pick below would otherwise
      // have an empty list. The snapshots are taken just after it, when the server has the
      // changes; later steps make them old.
      if (onTheirWay.size === places.size || random.chance(0.4)) {
        await settle()
        await expectBadges('settled')
        earlierCounts.push(await api.getUnreadCounts())
        if (random.chance(0.3)) earlierLists.push(await api.listAccounts({ includeFolders: true }))
      }
      const [subject, place] = random.pick([...places].filter(([, each]) => !onTheirWay.has(each)))
      await expectBadges(`${await change(subject, place)} ${subject}`)
      // Some steps are followed by an arrival of counts or accounts. It changes nothing in the
      // model, so the badges must stay within the same bounds.
      if (!random.chance()) continue
      const [arrival, arrive] = random.pick(Object.entries(arrivals))
      await arrive()
      await expectBadges(arrival)
    }

    await settle()
    await opened.refreshCounts()
    await expectBadges('at the end')
    // Matching badges are not enough at the end: the API must report the model's numbers as well,
    // and no local correction may be left over once the counts contain the changes.
    const onServer = (await api.getUnreadCounts())[accountId]
    expect(watched.map(id => onServer?.[id])).toEqual(watched.map(id => countUnread(places.values(), id)))
    expect(opened.mailbox.unreadCorrections.debtCount()).toBe(0)
  },
  300_000,
)

test('a count that contains a change whose answer is still on its way does not take it off twice', async () => {
  const { mail, pull, stores, backend, refreshCounts, badgeOf, untilSettled } = await openBadges()
  const server = mail.of('outlook')
  const [{ accountId }, folderId] = [server, server.folderId('archive')]
  const deliver = () => server.deliver({ folderIds: [folderId] })
  const [{ id: emailId }] = [deliver(), deliver(), deliver()] as const
  await pull(accountId, folderId)

  const route = 'POST /api/vu-zodar/emails/mark-read-batch'
  const answered = Promise.withResolvers<void>()
  // Holds the answer, so that the client still regards its change as unconfirmed while the server
  // already counts it. Of three unread messages one is read, which makes 2; taking the pending
  // change off the fresh count again would show 1.
  backend.faults.plan(route, { heldUntil: answered.promise })
  await stores().opsService.markRead({ accountId, emailId, isRead: true })
  // The request must have reached the server before the state is changed there, or the counts
  // could be refreshed before the operation is under way.
  await backend.requests.waitFor(route)
  server.update(emailId, { unread: false })
  await refreshCounts()
  expect(await badgeOf(accountId, folderId)).toBe(2)

  answered.resolve()
  await untilSettled()
  expect(await badgeOf(accountId, folderId)).toBe(2)
})

test('a debt asks for counts until one contains it, and the close leaves no timer', async () => {
  const opened = await openBadges()
  const { mail, stores, backend, mailbox, clock, countPollClock } = opened
  const server = mail.of('outlook')
  const [{ accountId }, folderId] = [server, server.folderId('archive')]
  const { id: emailId } = server.deliver({ folderIds: [folderId] })
  await opened.pull(accountId, folderId)
  const setRead = async (isRead: boolean) => {
    await stores().opsService.markRead({ accountId, emailId, isRead })
    await opened.untilSettled()
  }
  // Moves both clocks: the mailbox's own first, so that the counts are asked for later than the
  // change, then the one that holds the 30 s timer of the follow-up.
  const followUp = () => {
    clock.advance(10_000)
    return countPollClock.advance(30_000)
  }

  await setRead(true)
  // This answer still says 1 unread although the message has been read. The badge must stay at 0
  // and the debt must survive, to be retired by the true count of the second follow-up.
  backend.faults.plan(COUNTS_ROUTE, { answer: ok({ counts: { [accountId]: { [folderId]: 1 } } }) })
  await followUp()
  // The next timer is armed only after the stale answer has been handled. Advancing the clock
  // before that would fire nothing.
  await waitFor('the next follow-up', () => countPollClock.armedDelays().length === 1)
  expect(await opened.badgeOf(accountId, folderId)).toBe(0)
  await followUp()
  await waitFor('the debt to retire', () => mailbox.unreadCorrections.debtCount() === 0)
  expect(await opened.badgeOf(accountId, folderId)).toBe(0)

  // A new change makes a new debt and arms a timer, which gives the close something to cancel.
  await setRead(false)
  expect(countPollClock.armedDelays()).toEqual([30_000])
  await opened.service.close()
  expect(countPollClock.armedDelays()).toEqual([])
})

test('the badge of an IMAP folder follows changes after the clock was set back', async () => {
  const { accountId, connectOtherClient, query, stores, ...opened } = await openImapBadges()
  const client = await connectOtherClient()
  for (const subject of ['One', 'Two', 'Three']) await client.append('Junk', plainMessage(subject))
  await opened.pull(accountId, 'Junk')
  const countAfterReading = async (subject: string) => {
    const emailId = String(query('SELECT id FROM emails WHERE subject = ?', subject)[0])
    await stores().opsService.markRead({ accountId, emailId, isRead: true })
    await opened.untilSettled()
    await opened.refreshCounts()
    return opened.badgeOf(accountId, 'Junk')
  }
  expect(await countAfterReading('One')).toBe(2)
  // Sets the date back by an hour between two readings. If wall-clock times alone decided, the
  // second reading would seem older than the counts taken after the first, and the badge could
  // stay at 2.
  vi.setSystemTime(Date.now() - 3_600_000)
  afterUse(() => vi.useRealTimers())
  expect(await countAfterReading('Two')).toBe(1)
})

test('the badges of IMAP folders follow at once when the look at one of them shows what another device has done', async () => {
  const { accountId, connectOtherClient, pull, badgeOf } = await openImapBadges()
  const badges = async () => [await badgeOf(accountId, 'Junk'), await badgeOf(accountId, 'Trash')]
  const client = await connectOtherClient()
  for (const subject of ['One', 'Two', 'Three']) await client.append('Junk', plainMessage(subject))
  await pull(accountId, 'Junk')
  expect(await badges()).toEqual([3, 0])
  await client.mailboxOpen('Junk')
  // IMAP sequence numbers close up after a removal: once One has gone, `1` means Two and `2` means
  // Three in the calls below.
  await client.messageMove('1', 'Trash')
  // Only Junk is pulled, yet the badge of Trash has to rise from 0 to 1 as well.
  await pull(accountId, 'Junk')
  expect(await badges()).toEqual([2, 1])
  await client.messageFlagsAdd('1', ['\\Seen'])
  await pull(accountId, 'Junk')
  expect(await badges()).toEqual([1, 1])
  // Many programs leave deleted mail in its folder with this mark alone, and the server goes on counting it.
  await client.messageFlagsAdd('2', ['\\Deleted'])
  await pull(accountId, 'Junk')
  expect(await badges()).toEqual([0, 1])
  await client.append('Junk', plainMessage('Four'))
  await pull(accountId, 'Junk')
  expect(await badges()).toEqual([1, 1])
  // Once the mail is really gone, new mail counts before anybody looks into the folder.
  const countAfterNewsIn = async (folder: string) => {
    // Looks only into the folder that got the news, so the badge of the other one has to come from
    // the counts.
    await client.append(folder, plainMessage('News'))
    await pull(accountId, folder)
    return badges()
  }
  await client.messageDelete('2')
  expect(await countAfterNewsIn('Trash')).toEqual([1, 2])
  // Nobody pulls Junk after this. Its badge still goes from 1 to 2, since no mail marked as
  // deleted is left there to cast doubt on the server's count.
  await client.append('Junk', plainMessage('Five'))
  expect(await countAfterNewsIn('Trash')).toEqual([2, 3])
})

test('the badge of an IMAP folder leaves out what is only marked as deleted, and nothing else, whatever comes after', async () => {
  const opened = await openImapBadges()
  const { accountId, badgeOf, connectOtherClient, mailbox, pull, refreshCounts, stores, untilSettled } =
    opened
  const client = await connectOtherClient()
  for (const subject of ['One', 'Two', 'Three']) await client.append('Junk', plainMessage(subject))
  await pull(accountId, 'Junk')
  await client.mailboxOpen('Junk')
  await client.messageFlagsAdd('1:2', ['\\Deleted'])
  await pull(accountId, 'Junk')
  expect(await badgeOf(accountId, 'Junk')).toBe(1)
  // Given by UID, so that a server with UIDPLUS expunges One alone. A plain EXPUNGE would also
  // remove Two, which bears the same mark, and the case of a remaining marked message would be
  // lost.
  await client.messageDelete('1', { uid: true })
  await pull(accountId, 'Junk')
  expect(await badgeOf(accountId, 'Junk')).toBe(1)

  // Reading the whole folder and then marking one message unread must give 1. A deduction for
  // marked mail that outlived the reading would turn that into 0.
  await markFolderReadViaOps(mailbox, { accountId, folderId: 'Junk' })
  await untilSettled()
  await refreshCounts()
  const { opsService, storage } = stores()
  const [email] = (await storage.getEmailsForFolder(accountId, 'Junk', {})).emails
  await opsService.markRead({ accountId, emailId: email?.id ?? '', isRead: false })
  await untilSettled()
  await refreshCounts()
  expect(await badgeOf(accountId, 'Junk')).toBe(1)
})

test('mail that a rule of the server files into an Outlook subfolder is there at the first look, and counted', async () => {
  const { mail, pull, badgeOf, service, stores } = await openBadges()
  const server = mail.of('outlook')
  const { accountId } = server
  // Any folder without a well-known name can be the parent, which makes the new folder a subfolder
  // of one that is not built in.
  const parentId = server.folders.find(({ wellKnownName }) => !wellKnownName)?.id ?? null
  server.addFolder({ id: 'rules', name: 'Rules', wellKnownName: null, parentId })
  await service.refreshAccountsFromServer({ force: true })
  // The age sets the date of the message, while the order of the calls sets when it arrives. The
  // second message is thus filed later but dated an hour earlier than the one already known.
  const file = (ageMs: number) => server.deliver({ folderIds: ['rules'], date: Date.now() - ageMs }).id
  const newest = file(0)
  await pull(accountId, 'rules')
  // The user, or another device, has put newer mail there before.
  const filed = file(3_600_000)
  await pull(accountId, 'rules')
  const { emails } = await stores().storage.getEmailsForFolder(accountId, 'rules', {})
  expect(emails.map(({ id }) => id)).toEqual([newest, filed])
  expect(await badgeOf(accountId, 'rules')).toBe(2)
})

test('an Outlook folder that was empty at first shows all its mail, also when that is more than one page', async () => {
  const { mail, pull, service, stores } = await openBadges()
  const server = mail.of('outlook')
  const { accountId } = server
  server.addFolder({ id: 'rules', name: 'Rules', wellKnownName: null, parentId: null })
  await service.refreshAccountsFromServer({ force: true })
  // This pull finds the folder empty. What it records must not make later pulls believe that they
  // hold all older mail.
  await pull(accountId, 'rules')
  for (const hoursAgo of [2, 1]) {
    const date = Date.now() - hoursAgo * 3_600_000
    // Each round brings 60 messages, which fit into one page of 100, but both together do not. The
    // dates differ by a millisecond, so no two messages share one.
    for (let index = 0; index < 60; index++) server.deliver({ folderIds: ['rules'], date: date + index })
    await pull(accountId, 'rules')
  }
  const { emails } = await stores().storage.getEmailsForFolder(accountId, 'rules', { limit: 2000 })
  expect(emails).toHaveLength(120)
})

test.each(['new', 'moved'])('more than a page of %s mail leaves an Outlook folder no gap', async kind => {
  const { mail, mailbox, pull, service, stores } = await openBadges()
  const server = mail.of('outlook')
  const { accountId } = server
  const folderId = 'rules'
  server.addFolder({ id: folderId, name: 'Rules', wellKnownName: null, parentId: null })
  await service.refreshAccountsFromServer({ force: true })
  // Delivers mail from newest to oldest, one second apart, so the returned ids are already in the
  // order in which the folder lists them.
  const file = (count: number, daysAgo: number, place = folderId) =>
    Array.from({ length: count }, (_, index) => {
      const date = Date.now() - daysAgo * 86_400_000 - index * 1000
      return server.deliver({ folderIds: [place], date, attachments: [] }).id
    })
  const before = file(5, 20)
  await pull(accountId, folderId)
  const inboxId = server.folderId('inbox')
  const since = file(150, 10, kind === 'new' ? folderId : inboxId)
  if (kind === 'moved') {
    // Stores the 150 messages on the device while they are still in the inbox. The pull after the
    // move therefore meets mail it already knows, which must not be mistaken for a link to the
    // older mail of the folder.
    await listFromRemote(mailbox, { accountId, folderId: inboxId, limit: 150, includeBody: false })
    // Another device moves this mail.
    for (const id of since) server.update(id, { folderIds: [folderId] })
  }
  await pull(accountId, folderId)
  const { storage } = stores()
  const list = async () =>
    (await storage.getEmailsForFolder(accountId, folderId, { limit: 2000 })).emails.map(({ id }) => id)
  // The page holds 100 of the 150 messages. The five older ones are stored too, but listing them
  // directly below would hide that 50 are missing in between.
  expect(await list()).toEqual(since.slice(0, 100))

  const { hasMore, syncedOldestDateTs } = (await storage.getFolderCursor(accountId, folderId)) ?? {}
  expect(hasMore).toBe(true)
  // One millisecond is added so that mail dated exactly at the edge lies before the bound. The
  // next page brings the missing 50, and the five older messages join on again: 155 in all.
  const beforeDate = new Date(Number(syncedOldestDateTs) + 1).toISOString()
  await listFromRemote(mailbox, { accountId, folderId, beforeDate, limit: 100, includeBody: false })
  expect(await list()).toEqual([...since, ...before])
})

test('an Outlook folder keeps its older mail when a message leaves it while its newest page is on its way', async () => {
  const { mail, mailbox, pull, service, stores, untilSettled } = await openBadges()
  const server = mail.of('outlook')
  const { accountId } = server
  const folderId = 'rules'
  server.addFolder({ id: folderId, name: 'Rules', wellKnownName: null, parentId: null })
  await service.refreshAccountsFromServer({ force: true })
  const ids = Array.from({ length: 120 }, (_, index) => {
    const date = Date.now() - 86_400_000 - index * 1000
    return server.deliver({ folderIds: [folderId], date, attachments: [] }).id
  })
  await pull(accountId, folderId)
  const { opsService, storage, syncManager } = stores()
  const { syncedOldestDateTs } = (await storage.getFolderCursor(accountId, folderId)) ?? {}
  const beforeDate = new Date(Number(syncedOldestDateTs) + 1).toISOString()
  // The pull brought the newest 100 messages; this loads the other 20, so the device holds all 120
  // before the race begins.
  await listFromRemote(mailbox, { accountId, folderId, beforeDate, limit: 100, includeBody: false })
  const list = async () =>
    (await storage.getEmailsForFolder(accountId, folderId, { limit: 2000 })).emails.map(({ id }) => id)
  expect(await list()).toEqual(ids)

  const { emailApi } = syncManager.context
  // Takes out the hundredth message, the oldest of the newest page and thus the one that borders
  // on the older mail. `ids` keeps the 119 that must remain.
  const [emailId = ''] = ids.splice(99, 1)
  // Fetches the page first and moves the message before handing the page over, so the answer still
  // contains mail that has left the folder. It calls the original API object, which the
  // replacement below does not alter.
  const listEmails: typeof emailApi.listEmails = async params => {
    const page = await emailApi.listEmails(params)
    const targetFolderId = server.folderId('archive')
    await opsService.move({ accountId, emailId, sourceFolder: folderId, targetFolderId })
    await untilSettled()
    return page
  }
  Object.assign(syncManager.context, { emailApi: { ...emailApi, listEmails } })
  // Forces the pull, as the refresh of a folder's top does after a wake, so that the newest page
  // is really requested through the replaced method.
  await syncManager.updateFolder(accountId, folderId, { force: true })
  // The moved message must not come back, and the 20 older ones must still follow the shortened
  // page.
  expect(await list()).toEqual(ids)
})
