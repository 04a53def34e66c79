/*
 * These tests open messages through the workspace and check what happens to the open one
 * afterwards: whether it is refreshed, marked as read or requested again. Deliveries go through a
 * simulated mailbox and `sync` into the store, and intercepted or recorded calls show what was
 * asked of the main process. Silent refreshes wait on a clock that the tests advance themselves.
 */
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { SILENT_REFRESH_SETTLE_MS } from '#main/mail/mailbox/reading/silent-refresh.ts'
import { FAILURE } from '#tests/support/store/open-reading-store.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import type { MailListApi } from '../list/list-types.ts'

test('the files of a message that was opened without a network can be opened once the servers answer', async () => {
  const { world, main, gmail, store, workspace, sync, settle } = await openWorkspace()
  const file = { id: 'plan', filename: 'plan.pdf', mimeType: 'application/pdf', size: 900 }
  const { id } = gmail.deliver({ attachments: [file] })
  await sync(gmail, 'INBOX')
  const [row] = store.emails
  if (!row) throw new Error('Nothing was delivered')
  await workspace.selectEmail(row)
  await settle()
  // The file as a list knows it, without its id.
  const listed = { ...file, id: '', contentId: null, isInlineFromApi: false }
  // The stored copy and the open one both lose the id, so the 'plan' expected at the end can come
  // from neither.
  await world.stores().storage.updateEmailAttachments(id, [listed])
  store.detail &&= { ...store.detail, attachments: [listed] }

  main.push('onOpsNetworkStateChanged', { state: 'offline' })
  await nextTick()
  main.push('onOpsNetworkStateChanged', { state: 'online' })
  const readFileIdsLater = async () => {
    // Every poll advances the clock again, so a refresh that was scheduled after the previous
    // advance comes due too.
    await world.silentRefreshClock.advance(SILENT_REFRESH_SETTLE_MS)
    return store.detail?.attachments?.map(attachment => attachment.id)
  }
  await expect.poll(readFileIdsLater).toEqual(['plan'])
})

test.each([
  ['with a text', ['Will you come?']],
  ['without one', []],
])(
  'an open invitation %s shows an answer that was given in the calendar meanwhile',
  async (_, paragraphs) => {
    const { world, gmail, shell, store, workspace, sync, settle } = await openWorkspace()
    const startsAt = Date.now() + 86_400_000
    const { id } = gmail.deliver({
      subject: 'Please come',
      paragraphs,
      to: [gmail.owner],
      invitation: {
        uid: 'review@mail.test',
        summary: 'Review',
        location: '',
        startsAt,
        endsAt: startsAt + 1,
      },
    })
    await sync(gmail, 'INBOX')
    const [row] = store.emails
    if (!row) throw new Error('Nothing was delivered')
    await workspace.selectEmail(row)
    await settle()
    const answer = () => store.detail?.calendarInvitation?.userResponseStatus
    // The message is open and not yet answered, so the later 'ACCEPTED' must come from a refresh.
    expect([store.detail?.subject, answer()]).toEqual(['Please come', null])

    shell.activeMode.value = 'calendar'
    // The watcher of `isShown` has to see the mail screen go. If both changes of the mode fell
    // into one tick, it would find the same value as before and not refresh the message.
    await nextTick()
    gmail.updateInvitation(id, { response: 'ACCEPTED' })
    shell.activeMode.value = 'mail'
    const readAnswerLater = async () => {
      await world.silentRefreshClock.advance(SILENT_REFRESH_SETTLE_MS)
      return answer()
    }
    await expect.poll(readAnswerLater).toBe('ACCEPTED')
  },
)

test('a message below the pane of several selected messages is marked as read only when it becomes visible', async () => {
  const { workspace, store, main, gmail, sync, settle } = await openWorkspace()
  for (let age = 0; age < 3; age++) gmail.deliver({ unread: true, date: Date.now() - age * 60_000 })
  await sync(gmail, 'INBOX')
  const select = async (count: number) => {
    // Only the count matters here: from 2 selected messages on, the pane covers the open one.
    // Settling lets the watcher of the covered message run.
    workspace.onSelectionChanged({ ...workspace.state.bulkSelection, count })
    await settle()
  }
  const listUnread = () => store.emails.map(({ unread }) => unread)
  await select(2)
  // The two steps open the first and then the second message, both below the pane. Each opening
  // replaces the remembered covered id, so only the second is remembered.
  for (let steps = 0; steps < 2; steps++) {
    workspace.tryAdvanceListRow(1)
    await settle()
  }
  expect([listUnread(), main.callsOf('markRead')]).toEqual([[true, true, true], []])
  await select(0)
  // Uncovering marks the remembered message, the second. The first was never visible and stays
  // unread.
  expect(listUnread()).toEqual([true, false, true])
})

test('a message that is archived with a selection stays unread if it was only open below the pane', async () => {
  const { workspace, store, main, gmail, sync, settle } = await openWorkspace()
  for (let age = 0; age < 2; age++) gmail.deliver({ unread: true, date: Date.now() - age * 60_000 })
  await sync(gmail, 'INBOX')
  const ids = store.emails.map(({ id }) => id)
  const select = (count: number) => workspace.onSelectionChanged({ ...workspace.state.bulkSelection, count })
  select(2)
  workspace.tryAdvanceListRow(1)
  await settle()
  // Not awaited, so that the selection ends while the archiving is under way. That uncovers the
  // open message, which would normally mark it as read.
  const archived = workspace.onBulkArchive(ids)
  select(0)
  await archived
  await settle()
  expect([main.callsOf('archiveBatch').length, main.callsOf('markRead')]).toEqual([1, []])
})

test('a message that did not load is requested again without opening its conversation in the list', async () => {
  const { workspace, store, main, gmail, sync } = await openWorkspace()
  const first = gmail.deliver()
  gmail.deliver({ previous: first })
  await sync(gmail, 'INBOX')
  const openThread = vi.fn()
  // `selectEmail` calls both methods on the list. The optional chaining there guards only against
  // a missing list, so `scrollSelectedIntoView` must exist.
  const list: Partial<MailListApi> = { openThread, scrollSelectedIntoView() {} }
  workspace.list = list as MailListApi
  // Both ways of reading a message fail until the returned functions are called.
  const repairs = (['openEmail', 'readEmail'] as const).map(name => main.intercept(name, () => FAILURE))
  const [row] = store.emails
  if (row) await workspace.selectEmail(row)
  expect([store.detailError, openThread.mock.calls]).toEqual([expect.any(String), [[first.threadId]]])
  for (const repair of repairs) repair()
  workspace.onDetailRetry()
  await expect.poll(() => store.detail?.id).toBe(row?.id)
  // `selectEmail` opens the conversation in the list unless told to keep it collapsed. A second
  // call would mean that the retry had opened it again, even if the user had closed it meanwhile.
  expect(openThread).toHaveBeenCalledOnce()
})
