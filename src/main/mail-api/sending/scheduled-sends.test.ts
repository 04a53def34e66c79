/*
 * Follows scheduled messages through the mail API and the local backend, from scheduling and
 * listing to being cancelled, sent or failed. `openScheduling` supplies helpers bound to a Gmail
 * account, and its `schedule` returns the action id that a cancel needs. Some tests let the
 * backend keep the state between calls. Others plan a fixed answer or call the wire readers
 * directly, to pin down how one particular shape is understood.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { scheduledSends } from '#local-backend/mail/sending/scheduled-sends.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { createCloudFilesService } from '../cloud-files/cloud-files-service.ts'
import { parseScheduledEmail } from '../wire/scheduled-email.ts'
import { attachmentsToWire } from './attachment-refs.ts'

const CANCEL = 'POST /api/vu-zodar/emails/scheduled/cancel'
const DAY_MS = 86_400_000

const openScheduling = async () => {
  const opened = await openMailApi()
  const mailbox = opened.mail.of('gmail')
  const account = { accountId: mailbox.accountId, accountEmail: mailbox.owner.address }
  return {
    ...opened,
    mailbox,
    account,
    list: () => opened.api.listScheduledEmails({ ...account, provider: 'gmail' }),
    // The time is counted from the clock at the moment of the call, so a negative `inMs` lies in
    // the past. `given` is spread last and may replace the account as well as the content.
    schedule: async (inMs: number, given?: Partial<ComposeEmailData>) => {
      const scheduledTime = new Date(Date.now() + inMs).toISOString()
      return (await opened.api.scheduleEmail(composeData({ ...account, scheduledTime, ...given })))
        .scheduledActionId
    },
  }
}

test('a scheduled message is sent at a time in UTC, even if the answer does not name the zone', async () => {
  const { api, backend, account } = await openScheduling()
  // The time in this answer has no zone. Read as local time, it would shift by the offset of the
  // machine, whereas the test expects 08:00 UTC.
  const answer = json({ status: 0, scheduled_action_id: 5, scheduled_at: '2027-01-02T08:00:00' })
  backend.faults.plan('POST /api/vu-zodar/emails/schedule-send', { answer })
  const data = composeData({ ...account, scheduledTime: '2027-01-02T08:00:00.000Z' })
  expect(await api.scheduleEmail(data)).toMatchObject({ scheduledAt: data.scheduledTime })
})

test('a scheduled message replaces its draft, and cancelling it returns everything that a new draft needs', async () => {
  const { api, backend, mailbox, account, schedule, list } = await openScheduling()
  const file = { filename: 'a.pdf', mimeType: 'application/pdf', size: 5000 }
  const original = mailbox.deliver({ attachments: [{ ...file, id: 'f' }] })
  const { draftId, emailId } = await api.upsertDraft(composeData(account))
  const attachments = [{ ...file, originMessageId: original.id, originAttachmentId: 'f' }]
  const forward = { draftId, attachments, forwardFromMessageId: original.id, clientSendId: 'intent' }
  const id = await schedule(300 * DAY_MS, forward)
  // The same `clientSendId` leads to the entry that already exists, so a repeated request does not
  // schedule a second message.
  expect(await schedule(300 * DAY_MS, forward)).toBe(id)
  // Scheduling has used up the draft. From here on, its content has to come from the scheduled
  // record.
  expect(mailbox.find(emailId)).toBeUndefined()

  // The request is lost before the backend acts. The outcome must be `error`, and the list must
  // still show the message as pending.
  backend.faults.plan(CANCEL, { drop: 'before-effect' })
  expect(await api.cancelScheduledSend(id)).toEqual({ outcome: 'error' })
  const [listed] = await list()
  expect(listed).toMatchObject({
    scheduledActionId: id,
    status: 'pending',
    forwardFromMessageId: original.id,
    body: composeData().body,
  })
  // Both cancels return the full email, so a caller who lost the first answer can still rebuild
  // the draft from the second.
  const cancelled = { outcome: 'cancelled', email: { ...listed, status: 'cancelled' } }
  expect([await api.cancelScheduledSend(id), await api.cancelScheduledSend(id)]).toEqual([
    cancelled,
    cancelled,
  ])
  expect(await list()).toEqual([])
  // The link was listed before the cancel and must still give all 5000 bytes afterwards, or the
  // new draft would lose its file.
  expect(await api.downloadAttachmentFromStorageUrl(`${listed?.attachments[0]?.storageUrl}`)).toHaveLength(
    5000,
  )
  // A cancelled entry no longer answers for its `clientSendId`, so the same message can be
  // scheduled afresh under a new id.
  expect(await schedule(300 * DAY_MS, forward)).not.toBe(id)
})

test('a file that the server copies from a message is read as it was sent', () => {
  const file = { filename: 'plan.pdf', mimeType: 'application/pdf', size: 1, originAttachmentId: 'a' }
  const group = { originGroupId: 'g', originGroupConversationId: 'c', originGroupPostId: 'm' }
  const files = [{ ...file, originMessageId: 'm', ...group }]
  for (const platform of ['gmail', 'outlook', 'imap'] as const) {
    const attachments = attachmentsToWire(files, { platform })
    // The attachment goes to its wire form and back. Its group ids are expected for Outlook alone,
    // since spreading `false` adds nothing for the other platforms.
    const expected = { ...file, originMessageId: 'm', ...(platform === 'outlook' && group) }
    expect(parseScheduledEmail({ id: 's', attachments })?.attachments).toMatchObject([expected])
  }
})

test('a file of the cloud drive can get a new link after its message was cancelled', async () => {
  const { schedule, list, ...access } = await openScheduling()
  const drives = createCloudFilesService(access)
  // The `{}` default keeps the destructuring from throwing when the folder lists no file.
  const [{ fileId, path } = {}] = (await drives.listOrvisto('/')).filter(({ isDir }) => !isDir)
  const picked = await drives.resolveOrvistoFile({ filename: 'Letter.docx', fileId, path })
  await schedule(DAY_MS, { attachments: [picked] })
  const [listed] = await list()
  // The id and the path must survive scheduling, because a new link is requested with them once
  // the old one has expired.
  expect(listed?.attachments).toMatchObject([{ orvistoFileId: fileId, orvistoPath: path }])
})

test('a due message is filed in Sent, or fails without its account, and can no longer be cancelled', async () => {
  const { api, backend, mail, mailbox, schedule } = await openScheduling()
  // The clock is faked before anything is scheduled, so the times and timers created below follow
  // it.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const outlook = mail.of('outlook')
  await api.cancelScheduledSend(await schedule(DAY_MS, { subject: 'Plans, cancelled' }))
  const sent = await schedule(DAY_MS)
  // This overrides the account id only. The account is disconnected before the message is due,
  // which leaves nothing to send it with.
  const failed = await schedule(DAY_MS, { accountId: outlook.accountId })
  mail.disconnect(outlook.accountId)
  // The computer sleeps until then, and its timers do not run.
  vi.setSystemTime(Date.now() + DAY_MS)
  // Moving the system time fires no timers. Those due within the next 30 seconds now run, so the
  // backend has to compare the clock again within that span and cannot rely on one timer for the
  // whole day.
  vi.advanceTimersByTime(30_000)
  expect(backend.store.of(scheduledSends).find(failed)?.status).toBe('FAILED')
  // Both subjects begin with "Plans", so a cancelled message that was sent anyway would show up as
  // a second entry.
  expect(mailbox.messages.filter(({ subject }) => subject.startsWith('Plans'))).toMatchObject([
    { subject: 'Plans', folderIds: ['SENT'] },
  ])
  const results = await Promise.all([sent, failed, '../unknown'].map(api.cancelScheduledSend))
  expect(results.map(({ outcome }) => outcome)).toEqual(['alreadySent', 'sendFailed', 'gone'])
})

test('the other answers to a cancel', async () => {
  const { api, backend } = await openScheduling()
  // The status is compared in upper case, and an absent one counts as a send in progress. The HTTP
  // status comes first: `cancelled: true` under 500 is still an error, and a 404 with plain text
  // does not mean that the message is gone.
  for (const [status, body, result] of [
    [409, { current_status: 'running' }, { outcome: 'sendingNow' }],
    [409, {}, { outcome: 'sendingNow' }],
    [409, { current_status: 'CANCELLED' }, { outcome: 'alreadyCancelled' }],
    [409, { current_status: 'queued' }, { outcome: 'notCancelableOther' }],
    [200, { cancelled: true }, { outcome: 'cancelled', email: null }],
    [200, { cancelled: false }, { outcome: 'error' }],
    [500, { cancelled: true }, { outcome: 'error' }],
    [404, 'A page', { outcome: 'error' }],
  ] as const) {
    backend.faults.plan(CANCEL, { answer: json(body, status) })
    expect(await api.cancelScheduledSend('id')).toEqual(result)
  }
})

test('a time outside the coming year and one send too many are refused', async () => {
  const { schedule } = await openScheduling()
  await expect(schedule(-1)).rejects.toMatchObject({ code: 'scheduled_at_in_past' })
  await expect(schedule(366 * DAY_MS)).rejects.toMatchObject({ code: 'scheduled_at_too_far' })
  // One rejection would fail `Promise.all`, so all hundred must be accepted before the next send
  // meets the limit.
  await Promise.all(Array.from({ length: 100 }, () => schedule(DAY_MS)))
  await expect(schedule(DAY_MS)).rejects.toMatchObject({ code: 'too_many_scheduled_sends', httpStatus: 429 })
})

test('a scheduled message is read under the other names that servers use', () => {
  expect(parseScheduledEmail({ subject: 'No id' })).toBeNull()
  // The tags go, but the `<` in `1 < 2` stays, the entities are decoded, and the tag cut off at
  // the end is dropped. The second attachment has no name and is left out, while the first gets a
  // default type.
  const record = {
    id: 7,
    next_run_at: '2027-03-01T08:00:00',
    preview: '<p>1 < 2 &amp;&nbsp;3</p>\n<a hre',
    content_type: 'TEXT/PLAIN',
    attachments: [{ name: 'a' }, { size: 1 }],
  }
  expect(parseScheduledEmail(record)).toMatchObject({
    scheduledActionId: '7',
    scheduledAt: '2027-03-01T08:00:00.000Z',
    snippet: '1 < 2 & 3',
    contentType: 'plain',
    hasAttachments: true,
    attachments: [{ filename: 'a', mimeType: 'application/octet-stream', status: 'uploaded' }],
  })
})
