/*
 * Drives the snooze actions through a whole workspace with simulated mail accounts and a simulated
 * server, then checks what the user would see: listed subjects, open message, count and toasts.
 * Every test starts from openInbox, which fills the inbox with the conversations "Now" and "Later"
 * and returns helpers that read the store live. The user's own snoozes pass through the workspace,
 * while a return or a snooze from another device is written straight into the server's records and
 * reaches the store only through a sync or a probe. Lists and counts can settle after the action
 * itself has resolved, so they are polled wherever the action does not wait for them.
 */
import { expect, test, vi } from 'vitest'
import { snoozes } from '#local-backend/mail/snoozes.ts'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { SNOOZED_FOLDER_ID } from '#shared/mail/folder-ids.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { switchSnooze } from '#tests/support/snooze-gate.ts'
import { FAILURE } from '#tests/support/store/open-reading-store.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { waitFor } from '#tests/support/wait-for.ts'

const MINUTE_MS = 60_000

const openInbox = async () => {
  switchSnooze(true)
  applyConfirmed({ snoozeEffective: true })
  // The preference is set through a module function and not on this one workspace, so it is put
  // back after the test instead of leaking into the next.
  afterUse(() => applyConfirmed({ snoozeEffective: false }))
  const opened = await openWorkspace()
  const { gmail, store, workspace, sync, settle } = opened
  const inboxId = gmail.folderId('inbox')
  // These keep the returning message above the last row: below it only the list component, which is missing here,
  // would load it.
  gmail.deliver({ subject: 'Now', date: Date.now() - MINUTE_MS })
  gmail.deliver({ subject: 'Later' })
  await settle()
  // The scope narrows the list to the one Gmail account. Tests about several accounts set it to
  // null afterwards.
  store.setAccountScope(gmail.accountId)
  await sync(gmail, inboxId)
  // Finds only rows that are listed at this moment; the cast hides the undefined result for
  // others. A test that needs a row after it has left the list takes it beforehand.
  const rowOf = (subject: string) => store.emails.find(row => row.subject === subject) as EmailRow
  await expect.poll(() => store.emails.length).toBe(2)

  return {
    ...opened,
    rowOf,
    subjects: () => store.emails.map(({ subject }) => subject),
    count: () => store.snoozedCountByAccount.get(gmail.accountId),
    // Resolves to the exact string that was sent, because a row under Snoozed carries that string
    // as its date and can be compared with it. A negative aheadMs gives a time in the past. A
    // refusal does not reject; it shows only in the toasts and the list.
    async snooze({ threadId, accountId, id }: EmailRow, aheadMs: number): Promise<string> {
      const snoozedUntil = new Date(Date.now() + aheadMs).toISOString()
      const request = {
        threadId: threadId ?? '',
        accountId,
        memberIds: [id],
        presetId: 'typed',
        snoozedUntil,
      }
      await workspace.onSnoozeThread(request)
      return snoozedUntil
    },
    /** Ends a snooze on the server. */
    async bringBack({ threadId }: EmailRow): Promise<void> {
      const kept = opened.world.backend.store.of(snoozes)
      // The record may not have reached the server's store yet, so it is awaited. It is then
      // written back with nothing but its end moved to the present.
      const waiting = await waitFor('the snooze', () => kept.find(gmail, threadId ?? ''))
      kept.resurface({ ...waiting, snoozedUntil: Date.now() })
    },
    async showSnoozed(): Promise<void> {
      store.activeFolderKey = null
      store.activeFolderId = SNOOZED_FOLDER_ID
      await settle()
    },
    /** Counts at once: a count can otherwise wait for up to 15 seconds. */
    hurryCounts: () =>
      opened.main.intercept('listSnoozed', (answer, query) => {
        // The answer callback takes no arguments, so the flag has to be put into the query object
        // itself.
        Object.assign(query as object, { force: true })
        return answer()
      }),
    // Acts on the first toast in the list. Without a toast or an action it does nothing, and the
    // test notices only through its later expectations.
    clickUndo: () => useAppToast().toasts.value[0]?.action?.onClick(),
  }
}

test('a snoozed conversation is listed under Snoozed, where its time can be changed and the change undone', async () => {
  const inbox = await openInbox()
  const { store, workspace, rowOf, subjects, count, snooze, showSnoozed, clickUndo } = inbox
  const later = rowOf('Later')
  await workspace.selectEmail(later)
  const first = await snooze(later, 60 * MINUTE_MS)
  await expect.poll(subjects).toEqual(['Now'])
  // The snoozed conversation was the open one, so its neighbour has to open in its place.
  await expect.poll(() => store.detail?.subject).toBe('Now')
  await expect.poll(count).toBe(1)

  await showSnoozed()
  expect(store.emails).toMatchObject([{ subject: 'Later', date: first }])
  await workspace.selectEmail(rowOf('Later'))
  // Under Snoozed the same call takes another path: it replaces the time and waits for the list to
  // reload. That is why the new date can be checked at once, without polling.
  const second = await snooze(rowOf('Later'), 90 * MINUTE_MS)
  expect(store.emails).toMatchObject([{ date: second }])
  expect(store.detail?.subject).toBe('Later')
  await clickUndo()
  // The undo sends the former time again, so the end goes from 90 minutes back to 60 and the
  // conversation stays snoozed.
  await expect.poll(() => store.emails[0]?.date).toBe(first)

  await workspace.onUnsnoozeThread({ threadId: later.threadId ?? '', accountId: later.accountId })
  expect(subjects()).toEqual([])
  expect(count()).toBe(0)
  // Ending the snooze takes the row out of this list, but the message the user is reading stays
  // open.
  expect(store.detail?.subject).toBe('Later')
})

test('a reply to snoozed mail that cannot be loaded does not quote the time of its return', async () => {
  const { main, workspace, rowOf, count, snooze, showSnoozed } = await openInbox()
  const snoozedUntil = await snooze(rowOf('Later'), 60 * MINUTE_MS)
  await expect.poll(count).toBe(1)
  await showSnoozed()
  const row = rowOf('Later')
  expect(row.date).toBe(snoozedUntil)
  // With both ways of loading the message failing, the row is all that is known, and its date is
  // the time of return.
  for (const name of ['openEmail', 'readEmail'] as const) main.intercept(name, () => FAILURE)
  await workspace.onRowContextCompose('reply', row)
  // An empty date keeps the reply from presenting the time of return as the time the mail was
  // sent.
  expect(workspace.state.composer?.originMail).toMatchObject({ id: row.id, date: '' })
})

test('reported as spam, a snoozed conversation leaves the list at once, and the undo brings it back', async () => {
  const { gmail, sync, workspace, rowOf, subjects, count, snooze, showSnoozed, clickUndo, store } =
    await openInbox()
  const later = rowOf('Later')
  const threadId = later.threadId ?? ''
  const sentId = gmail.folderId('sent')
  // An answer in the Sent folder gives the conversation a second message, which must stay where it
  // is when the conversation is reported.
  const answer = gmail.deliver({ threadId, folderIds: [sentId], date: Date.now() - 60 * MINUTE_MS })
  await sync(gmail, sentId)
  await snooze(later, 60 * MINUTE_MS)
  await expect.poll(count).toBe(1)
  await showSnoozed()
  await store.loadLocalThreadMembers(threadId, later.accountId)
  // Both ids are passed, but only the inbox message may move to spam. The undo later has to
  // restore the row and the count together.
  await workspace.onBulkSpam([answer.id, later.id])
  await expect.poll(subjects).toEqual([])
  expect(count()).toBe(0)
  await expect.poll(() => gmail.find(later.id)?.folderIds).toEqual([gmail.folderId('spam')])
  expect(gmail.find(answer.id)?.folderIds).toEqual([sentId])
  await clickUndo()
  await expect.poll(subjects).toEqual(['Later'])
  expect(count()).toBe(1)
})

test('the snoozed mail of an account that did not answer at first appears in the open list by itself', async () => {
  // The fake clock is installed before the workspace opens, so that timers set while opening
  // already use it. It also keeps running with real time, so ordinary waits still end, and the
  // test can jump ahead when it needs to.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], shouldAdvanceTime: true })
  afterUse(() => void vi.useRealTimers())
  const { main, store, gmail, rowOf, subjects, count, snooze, showSnoozed } = await openInbox()
  await snooze(rowOf('Later'), 60 * MINUTE_MS)
  await expect.poll(count).toBe(1)
  // Only the Gmail account fails, and the others still answer. The list is therefore empty without
  // an error. The returned function takes the interception away again.
  const repair = main.intercept('listSnoozedEmails', (answer, query) =>
    (query as { accountId: string }).accountId === gmail.accountId ? FAILURE : answer(),
  )
  store.setAccountScope(null)
  await showSnoozed()
  expect([subjects(), store.listError]).toEqual([[], null])
  repair()
  // Nothing in the test asks for a reload here. A minute on the clock has to be enough for the
  // list to try the account again.
  await vi.advanceTimersByTimeAsync(MINUTE_MS)
  await expect.poll(subjects).toEqual(['Later'])
})

test.each([
  ['one day, what returns first', 2, ['Now', 'Later', 'Now']],
  ['two days, "Upcoming" before "Today"', 25, ['Later', 'Now', 'Later']],
])('the keys walk through snoozed mail as it is listed: of %s', async (_, laterHours, expected) => {
  // The clock is put into the hour after noon so that two hours ahead is still the same day. At
  // 12:20, "Now" returns at 13:20. "Later" returns at 14:20 with 2 hours and is listed second, but
  // with 25 hours it returns at 13:20 tomorrow and stands first, under "Upcoming". Only Date is
  // faked, so timers run normally.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date().setHours(12) })
  afterUse(() => void vi.useRealTimers())
  const { store, workspace, rowOf, snooze, showSnoozed, settle } = await openInbox()
  await snooze(rowOf('Later'), laterHours * 60 * MINUTE_MS)
  await snooze(rowOf('Now'), 60 * MINUTE_MS)
  await showSnoozed()
  const subjects = []
  // Nothing is selected at first, so the first step down lands on the top row. The second goes to
  // the next row and the last returns to the top.
  for (const direction of [1, 1, -1] as const) {
    workspace.tryAdvanceListRow(direction)
    await settle()
    subjects.push(store.selection?.subject)
  }
  expect(subjects).toEqual(expected)
})

test('the undo of a snooze brings the conversation back at once', async () => {
  const { rowOf, subjects, count, snooze, clickUndo } = await openInbox()
  await snooze(rowOf('Later'), 60 * MINUTE_MS)
  await expect.poll(subjects).toEqual(['Now'])
  await clickUndo()
  await expect.poll(() => subjects().toSorted()).toEqual(['Later', 'Now'])
  await expect.poll(count).toBe(0)
})

test('a conversation that returns from snoozing can open next again', async () => {
  const { workspace, store, gmail, sync, rowOf, subjects, snooze, clickUndo } = await openInbox()
  const { threadId } = rowOf('Later')
  // A date one minute ahead puts this conversation at the top, with "Later" between it and "Now".
  gmail.deliver({ subject: 'New', date: Date.now() + MINUTE_MS })
  gmail.deliver({ subject: 'Later', threadId: threadId ?? '' })
  await sync(gmail, gmail.folderId('inbox'))
  await workspace.selectEmail(rowOf('Later'))
  store.syncOpenThreadDrawers([threadId ?? ''])
  await snooze(rowOf('Later'), 60 * MINUTE_MS)
  await expect.poll(subjects).toEqual(['New', 'Now'])
  await clickUndo()
  await expect.poll(subjects).toContain('Later')
  await workspace.selectEmail(rowOf('New'))
  await workspace.onPrimaryArchive()
  // Archiving "New" opens the row below it. If the returned conversation still counted as leaving,
  // it would be skipped and "Now" would open.
  await expect.poll(() => store.detail?.subject).toBe('Later')
})

test.each([
  ['has passed', -MINUTE_MS, 'This time has already passed. Choose a later one.'],
  ['is too far ahead', 400 * 24 * 60 * MINUTE_MS, 'This time is too far ahead. Choose one within a year.'],
])('a time that %s is refused, and the message stays until one is taken', async (_name, aheadMs, text) => {
  const { main, store, workspace, rowOf, snooze } = await openInbox()
  await workspace.selectEmail(rowOf('Later'))
  await snooze(rowOf('Later'), aheadMs)
  expect(main.toastTexts()).toEqual([text])
  // A refused snooze must not count as a removal: the row stays listed and the message stays open.
  expect([store.detail?.subject, store.emails.length]).toEqual(['Later', 2])
  await snooze(rowOf('Later'), 60 * MINUTE_MS)
  // The newest toast comes first, and the refusal is still there below it. The time in the new
  // text varies, so only its beginning is compared.
  await expect.poll(() => main.toastTexts()).toEqual([expect.stringMatching(/^Snoozed/), text])
})

test('mail that another device snoozes is listed under Snoozed until it returns', async () => {
  const inbox = await openInbox()
  const { world, store, workspace, gmail, count, rowOf, subjects, showSnoozed } = inbox
  inbox.hurryCounts()
  const { accountId, provider, owner } = gmail
  const account = { accountId, provider, address: owner.address }
  const snoozedUntil = Date.now() + 60 * MINUTE_MS
  // Writes the snooze into the server's records directly, as another device would cause it, so
  // this workspace learns of it only by the sync that follows.
  world.backend.store.of(snoozes).start(account, rowOf('Later').threadId ?? '', snoozedUntil)
  await inbox.sync(gmail, gmail.folderId('inbox'))
  await expect.poll(count).toBe(1)
  await showSnoozed()
  await workspace.selectEmail(rowOf('Later'))
  await inbox.bringBack(rowOf('Later'))
  const { syncManager } = world.stores()
  // One sync may come too early to see the return, so it is repeated until the row is gone.
  // Bypassing the throttle lets each round really ask.
  await waitFor('the return', async () => {
    await syncManager.updateFolder(gmail.accountId, gmail.folderId('inbox'), { bypassThrottle: true })
    return subjects().length === 0
  })
  expect(store.detail?.subject).toBe('Later')
})

test('the time that another device has chosen shows in the open list', async () => {
  const { world, store, gmail, count, rowOf, snooze, showSnoozed, hurryCounts } = await openInbox()
  hurryCounts()
  const later = rowOf('Later')
  await snooze(later, 60 * MINUTE_MS)
  await expect.poll(count).toBe(1)
  await showSnoozed()
  const { accountId, provider, owner } = gmail
  const account = { accountId, provider, address: owner.address }
  const snoozedUntil = Date.now() + 90 * MINUTE_MS
  // The conversation is already snoozed for 60 minutes, and this replaces its end with one 90
  // minutes ahead.
  world.backend.store.of(snoozes).start(account, later.threadId ?? '', snoozedUntil)
  await store.probeSnoozedVisibility({ accountIds: [accountId] })
  await expect.poll(() => store.emails[0]?.date).toBe(new Date(snoozedUntil).toISOString())
})

test('snoozed mail that this device does not have appears in the open list once it is fetched', async () => {
  const { world, gmail, rowOf, subjects, count, snooze, showSnoozed, hurryCounts } = await openInbox()
  hurryCounts()
  const later = rowOf('Later')
  await snooze(later, 60 * MINUTE_MS)
  await expect.poll(count).toBe(1)
  const { storage, syncManager } = world.stores()
  // Removes the local copy only. The server still knows the snooze, so the number stays 1 while
  // the list has no row to show.
  await storage.deleteEmail(later.id)
  const held = Promise.withResolvers<void>()
  const route = 'POST /api/vu-zodar/mailbox/thread/messages'
  world.backend.faults.plan(route, { heldUntil: held.promise })
  await syncManager.updateFolder(gmail.accountId, gmail.folderId('inbox'), { bypassThrottle: true })
  // The list is opened only once the fetch is under way and held back, which makes the state in
  // between certain and not a matter of timing.
  await waitFor('the request', () => world.backend.requests.to(route).length === 1)
  await showSnoozed()
  expect([subjects(), count()]).toEqual([[], 1])
  held.resolve()
  await expect.poll(subjects).toEqual(['Later'])
})

test('when a conversation returns the number is updated, and opening it is reported to the server once', async () => {
  const { world, main, store, gmail, rowOf, subjects, count, snooze, bringBack, hurryCounts } =
    await openInbox()
  hurryCounts()
  const later = rowOf('Later')
  await snooze(later, 60 * MINUTE_MS)
  await expect.poll(count).toBe(1)
  await expect.poll(subjects).toEqual(['Now'])
  await bringBack(later)
  const sync = () =>
    world
      .stores()
      .syncManager.updateFolder(gmail.accountId, gmail.folderId('inbox'), { bypassThrottle: true })
  await waitFor('the return', async () => {
    await sync()
    return subjects().includes('Later')
  })
  await expect.poll(() => store.resurfacedEntryOf(later)).toMatchObject({ acknowledged: false })
  await expect.poll(count).toBe(0)

  // Holding the first answer back makes both calls overlap. The second has to join the first or do
  // nothing, since exactly one request is expected.
  const held = main.holdNext('snoozeAcknowledge')
  const opened = [store.acknowledgeResurfaced(later), store.acknowledgeResurfaced(later)]
  await held.answered
  held.release()
  await Promise.all(opened)
  expect(main.callsOf('snoozeAcknowledge')).toEqual([
    { accountId: gmail.accountId, threadId: later.threadId, platform: 'gmail' },
  ])
  expect(store.resurfacedEntryOf(later)).toMatchObject({ acknowledged: true })
})

test('the Snoozed view is only called empty when an account has answered', async () => {
  const { main, store, outlook, showSnoozed, rowOf, snooze } = await openInbox()
  await snooze(rowOf('Later'), 60 * MINUTE_MS)
  let failingIds: readonly string[] | null = null
  const failure = { success: false, error: { message: 'HTTP_500' } }
  main.intercept('listSnoozedEmails', (answer, query) =>
    failingIds?.includes((query as { accountId: string }).accountId) === false ? answer() : failure,
  )
  store.setAccountScope(null)
  await showSnoozed()
  expect([store.emails, store.listError]).toEqual([[], 'Failed to load snoozed emails'])
  // Now only the Outlook account fails. One answer is enough to show the rows and clear the error.
  failingIds = [outlook.accountId]
  await store.refreshList()
  expect(store.emails).toMatchObject([{ subject: 'Later' }])
  expect(store.listError).toBeNull()
})
