import MarkdownIt from 'markdown-it'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { CalendarMeetingNote, MeetingNotesEventRef } from '#shared/types/meeting-notes.ts'

export type MeetingNoteRow = Readonly<{ kind: 'note' | 'processing'; note: CalendarMeetingNote }>

const KIND_OF_STATUS: ReadonlyMap<string, MeetingNoteRow['kind']> = new Map([
  ['completed', 'note'],
  ['pending', 'processing'],
  ['processing', 'processing'],
  ['summarizing', 'processing'],
])

/** The newest first. What has failed shows nowhere. */
export const meetingNoteRows = (notes: readonly CalendarMeetingNote[]): readonly MeetingNoteRow[] =>
  notes
    .flatMap(note => {
      const kind = KIND_OF_STATUS.get(note.status)
      return kind ? [{ kind, note }] : []
    })
    .sort((one, other) => compareTexts(other.note.createdAt ?? '', one.note.createdAt ?? ''))

const compareTexts = (one: string, other: string): number => Number(one > other) - Number(one < other)

/** As which the server knows the event; null when it can have no notes. */
export const meetingNotesRefOf = (event: CalendarEvent | null | undefined): MeetingNotesEventRef | null => {
  if (!event || event.isHolidayEvent || event.isColleagueEvent) return null
  const { id: eventId, source: provider } = event
  return provider === 'google' || provider === 'outlook' ? { eventId, provider } : null
}

/** Reads HTML only to leave it out: nothing here is ever rendered. */
const markdown = new MarkdownIt({ html: true })

/** The words of a Markdown text, in one line. */
export const plainMarkdownExcerpt = (source: string | null): string =>
  markdown
    .parse(source ?? '', {})
    .flatMap(token => {
      if (token.type === 'fence' || token.type === 'code_block') return [token.content]
      return token.children ? [token.children.map(wordsOf).join('')] : []
    })
    .join(' ')
    .replace(/\s+/g, ' ')
    .trim()

const wordsOf = ({ type, content }: Readonly<{ type: string; content: string }>): string => {
  if (type === 'softbreak' || type === 'hardbreak') return ' '
  return type === 'text' || type === 'code_inline' ? content : ''
}
