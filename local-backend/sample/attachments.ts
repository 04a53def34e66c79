/*
 * Builds the attachments of the sample mail. A filename decides the MIME type, while the `Random`
 * passed in supplies the id and then the size, so a caller that shares one source between several
 * files also shares its sequence of draws. `toInvitationFile` starts from such an attachment and
 * keeps its id and filename, but replaces type, size and content with an iCalendar text.
 */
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

/**
 * Only the part after the last dot counts, and its case matters: `site.plan.rev-B.dwg` is looked
 * up as `dwg`, which the table lacks, and becomes `application/octet-stream`. A name without a dot
 * is looked up whole.
 */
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

/** Large enough for a valid file of each type. */
const SMALLEST_BYTES = 4096
/**
 * Bounds the random part of a size, before SMALLEST_BYTES is added. A draw of 0.5 gives 0.125 ×
 * 18,874,368 = 2,359,296, and so a file of 2,363,392 bytes.
 */
const LARGEST_BYTES = 18 * 2 ** 20

export const attachmentNamed = (filename: string, random: Random): SampleAttachment => ({
  id: random.hex(16),
  filename,
  mimeType: mimeTypeOf(filename),
  // The cube of a number below 1 is mostly small, and so are most files.
  size: SMALLEST_BYTES + Math.floor(random.next() ** 3 * LARGEST_BYTES),
})

/** Returns no attachments for most messages, and up to three for the others. */
export const createRandomAttachments = (random: Random): SampleAttachment[] =>
  Array.from({ length: random.chance(0.2) ? 1 + random.below(3) : 0 }, () =>
    attachmentNamed(random.pick(FILENAMES), random),
  )

/**
 * Gives the compact UTC form of iCalendar: `2026-04-12T18:33:01.000Z` becomes `20260412T183301Z`.
 * A time that is not a valid date throws.
 */
const calendarTime = (ms: number): string => new Date(ms).toISOString().replace(/[-:]|\.\d+/g, '')
/**
 * Commas, semicolons and backslashes have a meaning in iCalendar text, so each gets a backslash in
 * front: `Mill Lane, Bristol` becomes `Mill Lane\, Bristol`.
 */
const calendarText = (text: string): string => text.replace(/[\\;,]/g, '\\$&')

/**
 * Continues a property name directly, hence the leading `;` or `:`. Double quotes are dropped
 * because a quoted parameter cannot contain them, and an empty name leaves out CN altogether.
 */
const personOf = ({ name, address }: SampleContact): string =>
  `${name && `;CN="${name.replaceAll('"', '')}"`}:mailto:${address}`

/** Turns the attachment into the calendar file of an invitation. */
export const toInvitationFile = (
  attachment: SampleAttachment,
  { uid, method = 'REQUEST', summary, startsAt, endsAt, location, isOccurrence }: SampleInvitation,
  { from, to, date }: Readonly<{ from: SampleContact; to: readonly SampleContact[]; date: number }>,
): SampleAttachment => {
  // A counter-proposal is sent by a guest to the organiser.
  const [organizer = from, guests] = method === 'COUNTER' ? [to[0], [from]] : [from, to]
  // Optional lines are spread from arrays, so that an absent one leaves no blank line. The empty
  // last entry makes `join` end the file with a line break, as iCalendar expects. If a COUNTER has
  // no recipient, `from` is both organiser and guest.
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
  // The size is counted in UTF-8 bytes, not characters: an `ß` in the summary counts twice.
  return { ...attachment, mimeType: 'text/calendar', text, size: Buffer.byteLength(text) }
}
