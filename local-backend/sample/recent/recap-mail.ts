// The mail that announces the notes of a recorded meeting.

import { SCRIPTED_MARK } from '../../ai/scripted-text.ts'
import { instantOf } from '../../calendar/occurrences.ts'
import { timeOfPlanned } from '../../calendar/planned-time.ts'
import type { PlannedEvent } from '../calendars/planned-event.ts'
import type { Script } from './script.ts'

const HOUR_MS = 3_600_000
/**
 * How long after the end of the meeting the mail arrives.
 */
const MINUTES_LATER = 12

/**
 * Turns the notes into plain paragraphs: the Markdown is split at blank lines, then `## Next
 * steps` loses its hashes and `**bold**` its asterisks. A task without an assignee is listed
 * without the dash.
 */
export const recapMailOf = (planned: PlannedEvent): readonly Script[] => {
  // An empty list lets the caller use `flatMap` over all events and get mail just for those with
  // notes.
  if (!planned.notes) return []
  const { start, timeZone, lengthMs } = timeOfPlanned(planned)
  const { markdown, actionItems } = planned.notes
  // The time since the meeting's end, less the delay. For a meeting that ended three hours ago
  // this gives 3 - 0.2 = 2.8 hours.
  const hoursAgo = (Date.now() - instantOf(start, timeZone) - lengthMs) / HOUR_MS - MINUTES_LATER / 60
  return [
    {
      subject: `Meeting notes: ${planned.title}`,
      kind: 'notice',
      letters: [
        {
          from: { name: 'Vedovud notes', address: 'notes@vedovud.example' },
          hoursAgo,
          text: [
            `${SCRIPTED_MARK}.`,
            ...markdown.split('\n\n').map(paragraph => paragraph.replace(/^#+ |\*\*/g, '')),
            ...actionItems.map(
              ({ task, assignee }) => `To do: ${[task, assignee].filter(Boolean).join(' – ')}`,
            ),
          ],
        },
      ],
    },
  ]
}
