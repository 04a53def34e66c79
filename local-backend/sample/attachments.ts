import type { Random } from './random.ts'
import type { SampleAttachment, SampleContact, SampleInvitation } from './records.ts'

const MIME_TYPES: Readonly<Record<string, string>> = {
  csv: 'text/csv',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  html: 'text/html',
  jpg: 'image/jpeg',
  json: 'application/json',
  md: 'text/markdown',
  pdf: 'application/pdf',
  py: 'text/x-python',
  txt: 'text/plain',
  wav: 'audio/wav',
  webm: 'video/webm',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  xml: 'application/xml',
  zip: 'application/zip',
}

export const mimeTypeOf = (filename: string): string =>
  MIME_TYPES[filename.split('.').at(-1) ?? ''] ?? 'application/octet-stream'

const FILENAMES = [
  'Minutes.docx',
  'Budget 2026 (final) v3.xlsx',
  'IMG_20260412_183301.jpg',
  'Übersicht Straßenfassade.pdf',
  '見積書.pdf',
  'عرض السعر.pdf',
  'photos.zip',
  'site.plan.rev-B.dwg',
  `${'a very long name that nobody shortened '.repeat(5)}.pdf`,
]

/** Room for a file of each type that opens. */
const SMALLEST_BYTES = 4096
const LARGEST_BYTES = 18 * 2 ** 20

export const attachmentNamed = (filename: string, random: Random): SampleAttachment => ({
  id: random.hex(16),
  filename,
  mimeType: mimeTypeOf(filename),
  // Most files are small: the cube of a number below 1 rarely comes near it.
  size: SMALLEST_BYTES + Math.floor(random.next() ** 3 * LARGEST_BYTES),
})

/** Most letters have none, the others up to three. */
export const someAttachments = (random: Random): SampleAttachment[] =>
  Array.from({ length: random.chance(0.2) ? 1 + random.below(3) : 0 }, () =>
    attachmentNamed(random.pick(FILENAMES), random),
  )

const calendarTime = (ms: number): string => new Date(ms).toISOString().replace(/[-:]|\.\d+/g, '')
const calendarText = (text: string): string => text.replace(/[\\;,]/g, '\\$&')

const personOf = ({ name, address }: SampleContact): string =>
  `${name && `;CN="${name.replaceAll('"', '')}"`}:mailto:${address}`

/** Makes the attachment the calendar file of an invitation. */
export const asInvitationFile = (
  attachment: SampleAttachment,
  { uid, method = 'REQUEST', summary, startsAt, endsAt, location, isOccurrence }: SampleInvitation,
  { from, to, date }: Readonly<{ from: SampleContact; to: readonly SampleContact[]; date: number }>,
): SampleAttachment => {
  // Another time is proposed by a guest, to whoever has invited them.
  const [organizer = from, guests] = method === 'COUNTER' ? [to[0], [from]] : [from, to]
  const text = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Vedovud//Sample mail//EN',
    `METHOD:${method}`,
    'BEGIN:VEVENT',
    `UID:${uid}`,
    ...(method === 'CANCEL' ? ['STATUS:CANCELLED'] : []),
    ...(isOccurrence ? [`RECURRENCE-ID:${calendarTime(startsAt)}`] : []),
    `DTSTAMP:${calendarTime(date)}`,
    `DTSTART:${calendarTime(startsAt)}`,
    `DTEND:${calendarTime(endsAt)}`,
    `SUMMARY:${calendarText(summary)}`,
    `LOCATION:${calendarText(location)}`,
    `ORGANIZER${personOf(organizer)}`,
    ...guests.map(guest => `ATTENDEE;RSVP=TRUE${personOf(guest)}`),
    'END:VEVENT',
    'END:VCALENDAR',
    '',
  ].join('\r\n')
  return { ...attachment, mimeType: 'text/calendar', text, size: Buffer.byteLength(text) }
}
