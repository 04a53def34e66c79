/*
 * Gives a window the notes of its meetings, either by calendar events or by the id of one note.
 * Each handler checks its input first and calls the service only when it is valid. Both run inside
 * `answerNotes`, which supplies the function for wording a refusal, logs a failure and lets
 * `answer` turn the result or error into the reply.
 */
import { MeetingNotesApiError, type MeetingNotesApiService } from '#main/calendar/api/meeting-notes.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import { MEETING_NOTES_MAX_EVENTS, type MeetingNotesEventRef } from '#shared/types/meeting-notes.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type MeetingNoteServices = Readonly<{ meetingNotesApi: MeetingNotesApiService }>

export const meetingNoteHandlers = ({ meetingNotesApi }: MeetingNoteServices) =>
  ({
    byCalendarEvents: (_window, events) =>
      answerNotes('byCalendarEvents', refuse => {
        // The order matters: the value must be known to be an array before its length and entries
        // are read.
        if (!Array.isArray(events) || events.length === 0) throw refuse('events required')
        if (events.length > MEETING_NOTES_MAX_EVENTS)
          throw refuse(`max ${MEETING_NOTES_MAX_EVENTS} events per request`)
        // One bad entry refuses the whole request; the valid ones are not sent alone.
        if (!events.every(isEventRef)) throw refuse('eventId/provider required')
        // Copies just the two checked fields, so anything else that a window put into an entry is
        // not passed on.
        return meetingNotesApi.notesByCalendarEvents(
          events.map(({ eventId, provider }) => ({ eventId, provider })),
        )
      }),
    getContent: (_window, taskId) =>
      answerNotes('getContent', refuse => {
        const id = filledText(taskId)
        if (!id) throw refuse('taskId required')
        return meetingNotesApi.getNoteContent(id)
      }),
  }) satisfies HandlersOf<'meetingNotes'>

/**
 * `refuse` returns an error and leaves the `throw` to the caller, so the compiler knows that the
 * code after a check has valid input. Refusals and service failures take the same path through the
 * `catch`.
 */
const answerNotes = <Result>(
  operation: string,
  work: (refuse: (reason: string) => Error) => Promise<Result>,
) =>
  answer(async () => {
    const channel = channelOf('meetingNotes', operation)
    try {
      return await work(reason => new Error(`${channel}: ${reason}`))
    } catch (error) {
      // The log gets only the status, or 'unknown' for other errors, including refusals. The error
      // itself is thrown on, so the window still gets its message.
      const status = error instanceof MeetingNotesApiError ? error.status : 'unknown'
      getLogger('main').warn(`[Bridge] ${channel} failed`, { reason: status })
      throw error
    }
  })

/**
 * Entries come from a window, so each field is checked. `{ eventId: 'b', provider: 'caldav' }`
 * fails on the last condition.
 */
const isEventRef = (value: unknown): value is MeetingNotesEventRef =>
  isRecord(value) &&
  filledText(value.eventId) !== undefined &&
  (value.provider === 'google' || value.provider === 'outlook')
