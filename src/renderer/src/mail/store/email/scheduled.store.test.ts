/*
 * Runs the list of scheduled messages through a whole workspace with two accounts. Each test
 * starts from the same three messages, then changes what the main process answers through
 * intercept and looks at the rows, the numbers by account and the calls that were made. Two ways
 * of reading matter throughout: refreshList loads the shown list anew, while
 * probeScheduledVisibility counts all accounts and adjusts the open list in passing. Polls stand
 * where the store must act by itself.
 */
import { expect, test, vi } from 'vitest'
import { nextTick } from 'vue'
import { SCHEDULED_FOLDER_ID } from '#shared/mail/folder-ids.ts'
import type { CancelScheduledOutcome } from '#shared/types/scheduled-email.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { FAILURE } from '#tests/support/store/open-reading-store.ts'
import { openWorkspace } from '#tests/support/store/open-workspace.ts'
import { announceSentDraft } from '../../draft-coordination.ts'
import { useMail } from '../../mail-facade.ts'
import { useReturnedSends } from '../../returned-sends.ts'
import { refreshBesideOpenMessage } from '../../workspace/beside-open-message.ts'

const HOUR_MS = 3_600_000

/**
 * Opens the list of all accounts with three messages named by their time of sending: "first" in 1
 * hour and "third" in 3 hours from the one account, "second" in 2 hours from the other. The
 * numbers are therefore 2 and 1.
 */
const openScheduled = async () => {
  const opened = await openWorkspace()
  const { gmail, outlook, store, settle } = opened
  await settle()
  const schedule = (accountId: string, subject: string, hours: number) =>
    useMail().scheduleSend(
      composeData({
        accountId,
        to: ['ada@post.example'],
        subject,
        scheduledTime: new Date(Date.now() + hours * HOUR_MS).toISOString(),
      }),
    )
  // Scheduled in reverse, so that the expected order can only come from sorting by time.
  await schedule(gmail.accountId, 'third', 3)
  await schedule(outlook.accountId, 'second', 2)
  await schedule(gmail.accountId, 'first', 1)
  await store.probeScheduledVisibility()
  // Without an account scope the list combines both accounts.
  store.setAccountScope(null)
  store.activeFolderKey = null
  store.activeFolderId = SCHEDULED_FOLDER_ID
  await settle()
  return {
    ...opened,
    schedule,
    subjects: () => store.emails.map(({ subject }) => subject),
    // Undefined means that the account has no number yet, which is not the same as 0. Both helpers
    // read the store at each call, so a poll can repeat them.
    countOf: ({ accountId }: typeof gmail) => store.scheduledCountByAccount.get(accountId),
  }
}

test('after a start without a network the scheduled mail comes with the first answer of the servers', async () => {
  const { main, store, gmail, subjects, countOf, settle } = await openScheduled()
  const openId = store.emails[0]?.id ?? ''
  store.markSelectedById(openId, null)
  const repair = main.intercept('listScheduled', () => FAILURE)
  // Drops the numbers from the setup. An account that fails keeps a known number, so without this
  // the count would stay 2.
  store.clearScheduledVisibility()
  await refreshBesideOpenMessage(store)
  await store.probeScheduledVisibility()
  expect([countOf(gmail), subjects(), store.listError]).toEqual([undefined, [], expect.any(String)])

  repair()
  main.push('onOpsNetworkStateChanged', { state: 'offline' })
  // Lets watchers see the offline state. Two changes within one tick could be taken together as no
  // change.
  await nextTick()
  main.push('onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => countOf(gmail)).toBe(2)
  await settle()
  expect(subjects()).toEqual(['first', 'second', 'third'])
  // The selection has outlived the time in which the list was empty.
  expect(store.selectedEmailId).toBe(openId)
})

test('a message that is scheduled while the list is open appears in its place, and a cancel moves its text to Drafts', async () => {
  const { main, store, gmail, schedule, subjects } = await openScheduled()
  await schedule(gmail.accountId, 'between', 2.5)
  // The probe adds the new row to the open list and sorts again: 2.5 hours lies between 2 and 3.
  await store.probeScheduledVisibility()
  expect(subjects()).toEqual(['first', 'second', 'between', 'third'])
  const id = store.emails[2]?.id ?? ''
  await store.cancelScheduledEmail(id)
  // The cancel carries the remembered record. A row that a probe has added must be remembered too,
  // or the record would be null here.
  expect(main.callsOf('cancelScheduled')).toMatchObject([{ email: { subject: 'between' } }])
  expect(useReturnedSends().ids).toEqual([id])
})

test('a cancel whose answer was lost shows with the next list, also in the number', async () => {
  const { main, workspace, store, gmail, subjects, countOf } = await openScheduled()
  main.intercept('cancelScheduled', async answer => {
    // The backend carries out the cancel first, and only its answer is replaced by a failure.
    await answer()
    return FAILURE
  })
  await workspace.onCancelScheduled(store.emails[0]?.id ?? '')
  // The store cannot know of the cancel yet, so the number stays 2.
  expect([countOf(gmail), main.toastTexts()]).toEqual([2, [expect.stringContaining('could not be')]])
  await store.refreshList()
  // A full load takes the server's list as it is, even for a message that the user wanted back
  // here, and counts it again.
  expect([subjects(), countOf(gmail)]).toEqual([['second', 'third'], 1])
})

test('the toast about a cancelled message whose text could not be saved stays after a refresh', async () => {
  const { main, workspace, store, subjects } = await openScheduled()
  main.intercept('cancelScheduled', async answer => {
    await answer()
    // The row outlives the cancel itself, since its text is not in Drafts. It goes with the
    // refresh, and the toast must not go with it.
    return { success: true, data: { outcome: 'cancelled', email: null, retreatFailed: true } }
  })
  await workspace.onCancelScheduled(store.emails[0]?.id ?? '')
  await store.refreshList()
  expect([subjects(), main.toastTexts()]).toEqual([
    ['second', 'third'],
    [expect.stringContaining('could not be put back')],
  ])
})

test('a message that the agent has scheduled is counted at once', async () => {
  const { gmail, schedule, subjects, countOf } = await openScheduled()
  await schedule(gmail.accountId, 'last', 4)
  announceSentDraft('draft')
  // The test asks for no count itself, so the rise from 2 to 3 has to follow from the
  // announcement.
  await expect.poll(() => countOf(gmail)).toBe(3)
  expect(subjects()).toEqual(['first', 'second', 'third', 'last'])
})

test('the scheduled mail of an account that another device has removed leaves the list', async () => {
  const { world, gmail, subjects } = await openScheduled()
  world.mail.disconnect(gmail.accountId)
  await world.service.refreshAccountsFromServer({ force: true })
  await expect.poll(subjects).toEqual(['second'])
})

test('a scheduled message shows the pictures in its text, which count as no files', async () => {
  const { main, store } = await openScheduled()
  const picture = { filename: 'logo.png', mimeType: 'image/png', size: 3, status: 'uploaded', isInline: true }
  const attachments = [{ ...picture, contentId: 'Logo@x', storageUrl: 'https://files.test/logo' }]
  // The record says that it has files, but its only file is inline. The row must go by the list of
  // files.
  const withLogo = { body: '<p>Ada <img alt="" src="cid:Logo@x"></p>', attachments, hasAttachments: true }
  main.intercept('listScheduled', async answer => {
    const { data } = (await answer()) as { data: readonly object[] }
    return { success: true, data: data.map(email => ({ ...email, ...withLogo })) }
  })
  // The bytes 1, 2, 3 are "AQID" in base64, which is looked for below.
  const bytes = new Uint8Array([1, 2, 3])
  main.intercept('fetchAttachmentBytesFromStorageUrl', () => ({ success: true, data: { bytes } }))
  await store.refreshList()
  const [row] = store.emails
  if (!row) throw new Error('Nothing is listed')
  expect(row.hasAttachments).toBe(false)
  store.markSelected(row)
  await store.openReadingEmail(row)
  expect(store.detail?.htmlBody).toContain('src="data:image/png;base64,AQID"')

  // From now on the picture cannot be read. A body built anew would cite it by its cid again, so
  // the second opening has to keep the data that is already in the row.
  main.intercept('fetchAttachmentBytesFromStorageUrl', () => FAILURE)
  await store.openReadingEmail(store.emails[0] ?? row)
  expect(store.detail?.htmlBody).toContain('src="data:image/png;base64,AQID"')
})

test('a scheduled reply is shown without the rest of its conversation, also after a refresh', async () => {
  const { main, store } = await openScheduled()
  main.intercept('listScheduled', async answer => {
    const { data } = (await answer()) as { data: readonly object[] }
    return { success: true, data: data.map(email => ({ ...email, threadId: 't' })) }
  })
  await store.refreshList()
  const [row] = store.emails
  if (!row) throw new Error('Nothing is listed')
  // Two members would be enough to fill the reading pane's conversation in any other view.
  const others = ['question', 'earlier answer'].map(id => ({ ...row, id }))
  main.intercept('getLocalThreadMembers', () => ({ success: true, data: others }))
  store.markSelected(row)
  await store.openReadingEmail(row)
  await refreshBesideOpenMessage(store)
  // Waits until the conversation has reached the cache. Checked earlier, the null below would
  // prove nothing.
  await expect.poll(() => store.threadMessagesCache.get('t')).toHaveLength(2)
  expect([store.detail?.subject, store.thread]).toEqual(['first', null])
})

test('a cancelled message never shows again, although the server still lists it', async () => {
  const { main, store, gmail, outlook, subjects, countOf } = await openScheduled()
  expect(subjects()).toEqual(['first', 'second', 'third'])
  expect([countOf(gmail), countOf(outlook)]).toEqual([2, 1])
  // Kept from before the cancel, to serve later as an outdated answer that still contains "first".
  const listed = await useMail().listScheduled({ accountId: gmail.accountId })
  const cancelled = store.emails[0]
  if (!cancelled) throw new Error('Nothing is listed')
  await store.openReadingEmail(cancelled)
  expect(await store.cancelScheduledEmail(cancelled.id)).toEqual({
    outcome: 'cancelled',
    retreatFailed: false,
  })

  // Only the one account gets the outdated answer. The other is asked as usual.
  main.intercept('listScheduled', (answer, query) =>
    (query as { accountId: string }).accountId === gmail.accountId
      ? { success: true, data: listed }
      : answer(),
  )
  // The load and the probe filter cancelled messages separately, so both are run.
  await store.refreshList()
  await store.probeScheduledVisibility()
  expect(subjects()).toEqual(['second', 'third'])
  expect([countOf(gmail), countOf(outlook)]).toEqual([1, 1])
})

// The columns are the outcome, whether saving the text failed, whether the row goes, and whether
// the text is in Drafts. "sendFailed" stands twice because the last column alone decides there:
// the row goes only when the text is back.
test.each<[CancelScheduledOutcome, boolean, boolean, boolean?]>([
  ['cancelled', false, true],
  ['cancelled', true, false],
  ['gone', false, true],
  ['alreadyCancelled', false, true],
  ['alreadySent', false, true],
  ['sendingNow', false, false],
  ['sendFailed', false, false],
  ['sendFailed', false, true, true],
  ['notCancelableOther', false, false],
  ['error', false, false],
])('after "%s" (text lost: %s) the row goes: %s', async (outcome, retreatFailed, goes, isInDrafts) => {
  const { main, store, gmail, subjects, countOf } = await openScheduled()
  main.intercept('cancelScheduled', () => ({
    success: true,
    data: { outcome, isInDrafts, ...(retreatFailed && { retreatFailed }) },
  }))
  await store.cancelScheduledEmail(store.emails[0]?.id ?? '')
  // Row and number must change together: the account has 2 messages, and 1 once the row has gone.
  expect([!subjects().includes('first'), countOf(gmail)]).toEqual([goes, goes ? 1 : 2])
})

test('a message that another device has cancelled leaves the open list, unless its text is not in Drafts here yet', async () => {
  const { main, store, subjects } = await openScheduled()
  main.intercept('cancelScheduled', () => ({
    success: true,
    data: { outcome: 'cancelled', retreatFailed: true },
  }))
  await store.cancelScheduledEmail(store.emails[0]?.id ?? '')
  // The server lists nothing any more, so "second" and "third" leave with the probe.
  main.intercept('listScheduled', () => ({ success: true, data: [] }))
  await store.probeScheduledVisibility()
  // The row stays because the user has cancelled it here and its time is still about an hour away.
  // Once that time has passed, a probe would remove it.
  expect(subjects()).toEqual(['first'])
})

test('a late cancel of an open message that has left the list still sends its record, and does not change the number', async () => {
  const { main, store, gmail, countOf } = await openScheduled()
  const openId = store.emails[0]?.id ?? ''
  // Leaves "first" out of the answer, as if it had been sent already.
  main.intercept('listScheduled', async answer => {
    const { data } = (await answer()) as { data: readonly { subject: string }[] }
    return { success: true, data: data.filter(({ subject }) => subject !== 'first') }
  })
  await store.probeScheduledVisibility()
  expect(countOf(gmail)).toBe(1)
  await refreshBesideOpenMessage(store)
  main.intercept('cancelScheduled', () => ({ success: true, data: { outcome: 'alreadySent' } }))
  // The row has gone, but its record is still remembered, so the cancel can pass it on.
  await store.cancelScheduledEmail(openId)
  expect(main.callsOf('cancelScheduled')).toMatchObject([{ email: { subject: 'first' } }])
  // The number comes from the ids last listed, which lack "first" already. Subtracting one for the
  // cancel would give 0. A message that was sent has no text to return, so no id is noted.
  expect([countOf(gmail), useReturnedSends().ids]).toEqual([1, []])
})

test('an account that fails does not hide the others, and keeps its number', async () => {
  const { main, store, gmail, outlook, subjects, countOf } = await openScheduled()
  const failure = { success: false, error: { message: 'HTTP_500' } }
  let isAllDown = false
  main.intercept('listScheduled', (answer, query) =>
    isAllDown || (query as { accountId: string }).accountId === gmail.accountId ? failure : answer(),
  )
  await store.refreshList()
  await store.probeScheduledVisibility()
  // One answer is enough to show a list without an error.
  expect([subjects(), store.listError]).toEqual([['second'], null])
  expect([countOf(gmail), countOf(outlook)]).toEqual([2, 1])
  isAllDown = true
  await store.refreshList()
  // In the list of all accounts the general text stands in place of one account's "HTTP_500".
  expect([subjects(), store.listError]).toEqual([[], 'Failed to load scheduled emails'])
})

test('a message that could not leave is marked in the open list and where it is read', async () => {
  const { main, store } = await openScheduled()
  const marks = () => store.emails.map(({ scheduledMeta }) => scheduledMeta?.hasError)
  const [row] = store.emails
  if (!row) throw new Error('Nothing is listed')
  store.markSelected(row)
  await store.openReadingEmail(row)
  expect(marks()).toEqual([false, false, false])

  main.intercept('listScheduled', async answer => {
    const { data } = (await answer()) as { data: readonly { subject: string }[] }
    return { success: true, data: data.map(email => ({ ...email, hasError: email.subject === 'first' })) }
  })
  // No row comes or goes here, so the marks must be set even when the list is not rebuilt.
  await store.probeScheduledVisibility()
  expect([marks(), store.detail?.scheduledMeta?.hasError]).toEqual([[true, false, false], true])
})

test('the mail of an account that did not answer at first appears in the open list by itself', async () => {
  // The faked clock also runs on with real time, so that waiting code still proceeds. The other
  // timer functions stay real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], shouldAdvanceTime: true })
  afterUse(() => void vi.useRealTimers())
  const { main, store, gmail, subjects } = await openScheduled()
  const repair = main.intercept('listScheduled', (answer, query) =>
    (query as { accountId: string }).accountId === gmail.accountId ? FAILURE : answer(),
  )
  await store.refreshList()
  expect(subjects()).toEqual(['second'])
  repair()
  // The failed load asks for a recount after 60 seconds, and the clock is checked every 10. The
  // recount thus starts after about 70 seconds at the latest, and 80 leave some room.
  await vi.advanceTimersByTimeAsync(80_000)
  await expect.poll(subjects).toEqual(['first', 'second', 'third'])
})

test('a message that leaves at its time leaves the list and the number too', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], shouldAdvanceTime: true })
  afterUse(() => void vi.useRealTimers())
  const { gmail, outlook, subjects, countOf } = await openScheduled()
  // In one step: the clock also goes on by itself, and a timer was lost when both moved it.
  vi.advanceTimersByTime(HOUR_MS)
  // In small steps: the jump may have ended a request by its time limit, and that is repeated a minute later.
  const later = () => {
    // Each poll moves the clock by 20 seconds, which covers two checks of the recount time.
    // "second" is due an hour later, or 180 such steps, so it is still listed.
    vi.advanceTimersByTime(20_000)
    return subjects()
  }
  await expect.poll(later).toEqual(['second', 'third'])
  expect([countOf(gmail), countOf(outlook)]).toEqual([1, 1])
})
