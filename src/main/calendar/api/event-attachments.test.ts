import { randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { EVENT_ATTACHMENT_MAX_BYTES } from '#shared/calendar/constants.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'

const UPLOAD = 'POST /api/ai-calendar/events/{id}/attachments'
const DELETE = 'DELETE /api/ai-calendar/events/{id}/attachments/{attachment}'

const event = { id: 'e', start_time: '2026-03-01T10:00:00Z', end_time: '2026-03-01T11:00:00Z' }
const file = {
  eventId: 'AAMk/1=',
  platform: 'outlook',
  accountEmail: 'ada@example.com',
  filename: 'Pläne.bin',
  mimeType: '',
}

test('the largest file goes up whole, and one byte more asks nobody', async () => {
  const { api, answerNext, backend } = await openCalendarApi()
  const bytes = randomBytes(EVENT_ATTACHMENT_MAX_BYTES + 1)
  const upload = (dataBase64: string) => api.uploadAttachment({ ...file, dataBase64 })
  await expect(upload(bytes.toString('base64'))).rejects.toThrow('Attachment exceeds 25 MB')
  for (const data of ['a b', 'a===', 'ä', `${'A'.repeat(34_952_536)}A`])
    await expect(upload(data)).rejects.toThrow('Invalid attachment data or file size')
  expect(backend.requests.to(UPLOAD)).toEqual([])

  const largest = bytes.subarray(1)
  answerNext(UPLOAD, { status: 0, data: { event } })
  expect(await upload(largest.toString('base64'))).toMatchObject({
    eventId: file.eventId,
    event: { id: 'e' },
    refreshRequired: false,
  })
  const [request] = backend.requests.to(UPLOAD)
  expect(request?.path).toContain('/AAMk%2F1%3D/')
  const form = await new Response(request?.body, {
    headers: request?.headers as Record<string, string>,
  }).formData()
  const sent = form.get('file') as File
  expect([sent.name, sent.type, sent.size]).toEqual(['Pläne.bin', 'application/octet-stream', largest.length])
  expect(largest.equals(await sent.bytes())).toBe(true)
})

test('an answer without the event asks for a fresh read, and a refusal is none', async () => {
  const { api, answerNext } = await openCalendarApi()
  const remove = () => api.deleteAttachment({ ...file, attachmentId: 'a/1' })
  answerNext(DELETE, { status: 0 })
  expect(await remove()).toEqual({ eventId: file.eventId, refreshRequired: true })
  answerNext(DELETE, { status: 0, refresh_required: true, event })
  expect(await remove()).toMatchObject({ event: { id: 'e' }, refreshRequired: true })
  answerNext(DELETE, { error: 'not_found' }, 404)
  await expect(remove()).rejects.toMatchObject({ name: 'CalendarApiError', status: 404, code: 'not_found' })
})
