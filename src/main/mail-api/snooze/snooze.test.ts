/*
 * Runs the snooze calls against a local backend, and the record parsers and the snapshot builder
 * on hand-made values. The first test is one long story: each step relies on the state that the
 * steps before it left in the backend, so their order matters. The other tests stand alone.
 */
import { expect, test } from 'vitest'
import { snoozes } from '#local-backend/mail/snoozes.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { parseSnoozeReconcileRecord, parseSnoozeRecord } from './snooze-records.ts'
import { buildSnoozeSnapshot } from './snooze-snapshot.ts'

const HOUR_MS = 3_600_000
const inHours = (hours: number): string => new Date(Date.now() + hours * HOUR_MS).toISOString()

test('a conversation leaves the inbox, comes back and is opened, and the change feed reports the same', async () => {
  const { api, mail, backend } = await openMailApi()
  const mailbox = mail.of('gmail')
  const { accountId, owner } = mailbox
  const account = { accountId, platform: 'gmail' }
  // Taken before the first snooze, so that the change feed at the end covers every step.
  const historyId = String(mail.position)
  // The set removes repeated ids, so these are two different conversations.
  const [first, second] = new Set(mailbox.messages.map(message => message.threadId))
  const thread = { ...account, threadId: first ?? '' }
  const snoozedUntil = inHours(1)

  await api.snoozeThread({ ...thread, snoozedUntil: inHours(2), snapshot: { latestEmailId: 'email' } })
  // Snoozing again replaces the time and raises the version to 2. This call passes no snapshot, so
  // the body holds `snapshot: undefined`, a key that JSON leaves out.
  const snooze = await api.snoozeThread({ ...thread, snoozedUntil })
  expect(snooze).toMatchObject({ threadId: first, snoozedUntil, version: 2, state: 'snoozed' })
  const [withSnapshot, without] = backend.requests.to('POST /api/vu-zodar/threads/snooze')
  expect(withSnapshot?.json()).toMatchObject({ snapshot: { latest_email_id: 'email' } })
  expect(without?.json()).not.toHaveProperty('snapshot')

  await api.snoozeThread({ ...account, threadId: second ?? '', snoozedUntil: inHours(3) })
  const page = await api.listSnoozedThreads({ ...account, limit: 1 })
  // With a limit of 1 the second conversation is left for the next page, and the cursor says so.
  // The only record equals the answer to the second snooze, so the 2 hours of the first are gone.
  expect(page).toMatchObject({ accountEmail: owner.address, records: [snooze], nextCursor: '1' })
  const rest = await api.listSnoozedThreads({ ...account, cursor: page.nextCursor ?? '' })
  expect(rest).toMatchObject({ records: [{ threadId: second }], nextCursor: null })

  // The conversation has not come back yet. That is an answer with `acknowledged: false`, not an
  // error.
  expect(await api.acknowledgeSnooze(thread)).toMatchObject({ acknowledged: false })
  // Brings the conversation back directly in the store, as its hour has not passed. If no record
  // were found, the acknowledgement below would stay false and fail the test.
  const record = backend.store.of(snoozes).find(mailbox, thread.threadId)
  if (record) backend.store.of(snoozes).resurface(record)
  const acknowledged = await api.acknowledgeSnooze(thread)
  expect(acknowledged).toMatchObject({ acknowledged: true, snoozedAt: snooze.snoozedAt, version: 4 })
  const { threads } = await api.reconcileSnoozeThreads({
    ...account,
    threadIds: [thread.threadId, 'unknown'],
  })
  // The id `unknown` has no record and is left out. An opened conversation has a null state, and
  // only the flag tells it from one with an unknown past.
  expect(threads).toMatchObject([{ threadId: first, resurfaceAcknowledged: true, state: null }])

  const wake = () => api.unsnoozeThread({ ...account, threadId: second ?? '' })
  // The two calls run one after the other, so the second finds nothing left to undo.
  expect([await wake(), await wake()]).toMatchObject([{ unsnoozed: true }, { unsnoozed: false }])
  const { snoozeEvents } = await api.fetchChanges({ accountId, historyId })
  // Events come in the order of the steps. The repeated snooze has its own event, ending a snooze
  // by hand counts as resurfacing, and the early acknowledgement and the second wake add nothing.
  expect(snoozeEvents.map(({ type, threadId }) => [type, threadId])).toEqual([
    ['snooze_removed_from_inbox', first],
    ['snooze_removed_from_inbox', first],
    ['snooze_removed_from_inbox', second],
    ['snooze_resurfaced', first],
    ['snooze_resurface_acknowledged', first],
    ['snooze_resurfaced', second],
  ])
})

test('a refused time is reported, and a list that is too long or empty is never sent', async () => {
  const { api, mail, backend } = await openMailApi()
  const account = { accountId: mail.of('outlook').accountId, platform: 'outlook' }
  const until = (snoozedUntil: string) => api.snoozeThread({ ...account, threadId: 'thread', snoozedUntil })
  await expect(until(inHours(-1))).rejects.toMatchObject({ code: 'snoozed_until_in_past' })
  await expect(until(inHours(24 * 400))).rejects.toMatchObject({ code: 'snoozed_until_too_far' })

  // One more than the limit. This throws before the transport is used, and the empty list below
  // returns early too, so the backend sees neither.
  const threadIds = Array.from({ length: 101 }, (_, index) => `${index}`)
  await expect(api.reconcileSnoozeThreads({ ...account, threadIds })).rejects.toThrow(
    'reconcileSnoozeThreads accepts at most 100 ids (got 101)',
  )
  const none = await api.reconcileSnoozeThreads({ ...account, threadIds: [] })
  // The address is empty because no server was asked for it.
  expect(none).toEqual({ platform: 'outlook', accountEmail: '', threads: [] })
  expect(backend.requests.to('POST /api/vu-zodar/threads/snooze/reconcile')).toEqual([])
})

test('records contain no more than the server says', () => {
  // Each value has the wrong type or format except the version: 2.5 is a finite number, so it is
  // kept.
  const odd = { thread_id: 5, snoozed_until: 'soon', version: 2.5, resurface_acknowledged: 1 }
  const nothing = { threadId: '', snoozedUntil: null, snoozedAt: null, resurfacedAt: null, version: 2.5 }
  // Both parsers treat an explicit `none`, an unfamiliar word and a missing state alike.
  for (const state of ['none', 'expired', undefined]) {
    const record = { ...odd, snooze_state: state }
    expect(parseSnoozeRecord(record)).toEqual({ ...nothing, platform: '', accountEmail: '', state: 'none' })
    expect(parseSnoozeReconcileRecord(record)).toEqual({
      ...nothing,
      resurfaceAcknowledged: false,
      state: null,
    })
  }
  // A value that is no record reads like an empty one, so its version is null and not 2.5.
  expect(parseSnoozeRecord('none')).toMatchObject({ threadId: '', version: null })
})

test('the preview of a conversation comes from the newest message of somebody else', () => {
  const member = { isDraft: false, subject: ' Lunch ', folders: ['Label', 'INBOX'] }
  const draft = { ...member, id: 'draft', isDraft: true, from: 'me@x.example' }
  // The emoji takes two UTF-16 units, so the subject has 201. A plain cut at 200 would keep half
  // of the emoji, hence the 199 letters expected below.
  const own = { ...member, id: 'own', from: 'Me <ME@x.example>', subject: `${'x'.repeat(199)}😀` }
  const other = { ...member, id: 'other', from: `"${'Bo '.repeat(50)}" <bo@y.example>` }
  const owner = { selfEmails: ['me@x.example', ''], inboxFolderId: 'INBOX' }

  expect(buildSnoozeSnapshot([draft, own, other], owner)).toEqual({
    latestEmailId: 'other',
    subject: 'Lunch',
    fromName: 'Bo '.repeat(50).slice(0, 100),
    fromEmail: 'bo@y.example',
    folderId: 'INBOX',
  })
  // Without own addresses nobody can be told apart, so the newest message that is no draft wins.
  // It is not in the folder `Other`, so its first folder is used.
  const newest = buildSnoozeSnapshot([draft, own, other], { inboxFolderId: 'Other' })
  expect(newest).toMatchObject({ latestEmailId: 'own', subject: 'x'.repeat(199), folderId: 'Label' })
  // With no message from others, the user's own is shown. The blank subject, missing name and
  // empty folder list give undefined, which `toEqual` treats as absent.
  const bare = { ...own, from: 'me@x.example', subject: ' ', folders: [] }
  expect(buildSnoozeSnapshot([bare], owner)).toEqual({ latestEmailId: 'own', fromEmail: 'me@x.example' })
  expect(buildSnoozeSnapshot([draft], owner)).toBeUndefined()
})
