/*
 * Follows files of an Outlook event through upload, download and deletion, and checks the limits
 * around them. Every test starts from openEvent, whose event reference is spread into the later
 * calls. Prepared answers cover the replies that carry no event or refuse the deletion.
 */
import { randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { EVENT_ATTACHMENT_MAX_BYTES } from '#shared/calendar/constants.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'

const UPLOAD = 'POST /api/ai-calendar/events/{id}/attachments'
const DELETE = 'DELETE /api/ai-calendar/events/{id}/attachments/{attachment}'

/** Opens an Outlook account with an event of the user. */
const openEvent = async () => {
  // The account is looked up first, because the event must be created in the same Outlook account
  // that the attachment calls name later.
  const opened = await openCalendarApi()
  const { accounts } = await opened.api.listCalendarAccounts()
  const accountEmail = accounts.find(({ platform }) => platform === 'outlook')?.email ?? ''
  const times = { startTime: '2026-03-02T10:00:00Z', endTime: '2026-03-02T11:00:00Z', timezone: 'UTC' }
  const { eventId } = await opened.api.createEvent({
    platform: 'outlook',
    accountEmail,
    title: 'Plan',
    ...times,
  })
  return { ...opened, event: { eventId, platform: 'outlook', accountEmail } }
}

test('the largest file is uploaded and downloaded completely, and one byte more is refused without a request', async () => {
  const { api, backend, event } = await openEvent()
  const file = { ...event, filename: 'Pläne.bin', mimeType: '' }
  const bytes = randomBytes(EVENT_ATTACHMENT_MAX_BYTES + 1)
  const upload = (fileBytes: Uint8Array) => api.uploadAttachment({ ...file, fileBytes })
  await expect(upload(bytes)).rejects.toThrow('Attachment exceeds 25 MB')
  await expect(upload('text' as never)).rejects.toThrow('Invalid attachment data')
  // Both refusals must happen before anything is sent, so the backend has seen no upload yet.
  expect(backend.requests.to(UPLOAD)).toEqual([])

  // Leaving out the first byte gives a file of exactly the allowed size, the largest that may
  // pass.
  const largest = bytes.subarray(1)
  const uploaded = await upload(largest)
  expect(uploaded).toMatchObject({ eventId: event.eventId, refreshRequired: false })
  const [stored] = uploaded.event?.attachments ?? []
  expect(stored).toMatchObject({
    filename: 'Pläne.bin',
    mimeType: 'application/octet-stream',
    size: EVENT_ATTACHMENT_MAX_BYTES,
  })
  const attachment = { ...event, attachmentId: stored?.attachmentId ?? '' }
  expect(largest.equals(await api.downloadAttachment(attachment))).toBe(true)

  // The path "attachments.0" means the first attachment, so the check holds for an empty list as
  // well as for a missing one.
  expect((await api.deleteAttachment(attachment)).event).not.toHaveProperty('attachments.0')
  await expect(api.downloadAttachment(attachment)).rejects.toThrow(
    'Attachment response did not contain file bytes',
  )
  await expect(api.deleteAttachment(attachment)).rejects.toMatchObject({ status: expect.any(Number) })
})

test('an answer without the event requests a fresh read, and a refusal fails', async () => {
  const { api, answerNext, event } = await openEvent()
  // The slash in the id has to be encoded, or the request would not match the path of the prepared
  // answer.
  const remove = () => api.deleteAttachment({ ...event, attachmentId: 'a/1' })
  answerNext(DELETE, { status: 0 })
  expect(await remove()).toEqual({ eventId: event.eventId, refreshRequired: true })
  answerNext(DELETE, { error: 'not_found' }, 404)
  await expect(remove()).rejects.toMatchObject({ name: 'CalendarApiError', status: 404, code: 'not_found' })
})
