// Reads the notes that the backend has taken during meetings, and finds the events that they belong to.

import { wireTime } from '#main/foundation/absolute-time.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { askBackend, type BackendAccess } from '#main/session/backend-request.ts'
import { isRecord, messageOf } from '#shared/outside-values.ts'
import {
  filledText,
  finiteNumber,
  recordOf,
  type WireRecord,
  wireList,
  wireText,
  wordOf,
} from '#shared/read-fields.ts'
import {
  type CalendarMeetingNote,
  type CalendarMeetingNotes,
  MEETING_NOTES_MAX_EVENTS,
  type MeetingNoteActionItem,
  type MeetingNoteContent,
  type MeetingNotesEventRef,
} from '#shared/types/meeting-notes.ts'
import { CalendarApiError } from './errors.ts'

/** The error of every request for notes. Its status is 400 for a wrong argument too. */
export class MeetingNotesApiError extends CalendarApiError {
  override readonly name = 'MeetingNotesApiError'
}

type Payload = Readonly<Record<string, unknown>>

/**
 * Shortens the message in the log line alone. The error that is thrown keeps the full text.
 */
const LOGGED_MESSAGE_LENGTH = 120
const TAG = '[MeetingNotes]'

const log = getLogger('main')

/**
 * Both public methods check their arguments, send the request through #ask and then parse what it
 * returns. A failed request, a bad HTTP status and a refusal inside the body all reach the caller
 * as MeetingNotesApiError. A single unreadable row does not: its parser returns null and the row
 * is left out.
 */
export class MeetingNotesApiService {
  readonly #backend: BackendAccess

  constructor(backend: BackendAccess) {
    this.#backend = backend
  }

  /** Returns an entry for every requested event, also for those without notes. */
  async notesByCalendarEvents(events: readonly MeetingNotesEventRef[]): Promise<CalendarMeetingNotes> {
    const action = 'notesByCalendarEvents'
    // No request is sent for an empty list. A list of exactly MEETING_NOTES_MAX_EVENTS still
    // passes the next check.
    if (events.length === 0) return {}
    if (events.length > MEETING_NOTES_MAX_EVENTS)
      throw new MeetingNotesApiError(`${action}: max ${MEETING_NOTES_MAX_EVENTS} events per request`, 400)
    const data = await this.#ask(action, '/api/transcription/notes_by_calendar_events', {
      events: events.map(({ eventId, provider }) => ({ event_id: eventId, provider })),
    })
    // The keys are taken over from the answer, not built from `events`. A null from #readNote
    // becomes an empty list, which flatMap removes, so a key stays even when none of its rows can
    // be read.
    const notes = Object.entries(data).map(
      ([key, rows]) => [key, wireList(rows).flatMap(row => this.#readNote(row) ?? [])] as const,
    )
    const count = notes.reduce((sum, [, ofEvent]) => sum + ofEvent.length, 0)
    log.info(`${TAG} ${action}`, { events: events.length, keys: notes.length, notes: count })
    return Object.fromEntries(notes)
  }

  async getNoteContent(taskId: string): Promise<MeetingNoteContent> {
    const action = 'getNoteContent'
    // Without this check, an empty id would give the path "/api/transcription//markdown".
    if (!taskId) throw new MeetingNotesApiError(`${action}: taskId required`, 400)
    // Encoding keeps the id within one path segment: "a/b" becomes "a%2Fb".
    const data = await this.#ask(action, `/api/transcription/${encodeURIComponent(taskId)}/markdown`)
    const content = {
      taskId: filledText(data.task_id) ?? taskId,
      title: wireText(data.title),
      markdown: wireText(data.markdown),
      actionItems: wireList(data.action_items).flatMap(item => parseMeetingNoteActionItem(item) ?? []),
    }
    const { markdown, actionItems } = content
    // Logs sizes only, so that the text of a meeting does not get into the log.
    log.info(`${TAG} ${action}`, { markdownLen: markdown.length, actionItems: actionItems.length })
    return content
  }

  /**
   * The address is passed as a function because the id is known only once the row has been read.
   * For a row without an id it is not called.
   */
  #readNote(row: unknown): CalendarMeetingNote | null {
    const { environment } = this.#backend
    return parseCalendarMeetingNote(row, taskId =>
      environment.getURL(`/transcription/${encodeURIComponent(taskId)}`),
    )
  }

  async #ask(action: string, path: string, payload?: Payload): Promise<WireRecord> {
    // The catch covers the request alone. Errors thrown by the two checks below keep their own
    // message and status, and are not logged as failed requests.
    const client = await askBackend(this.#backend, path, payload).catch((error: unknown) => {
      throw failedRequest(action, error)
    })
    if (!client.ok) throw new MeetingNotesApiError(`${action}: http_status ${client.status}`, client.status)
    return readEnvelope(action, client.data)
  }
}

/**
 * Returns the error instead of throwing it, so the caller has to throw. A VURaziError passes on
 * its code and status; anything else gets status -1 and the code "NetworkError". The original
 * error is handed over in both cases.
 */
const failedRequest = (action: string, error: unknown): MeetingNotesApiError => {
  const message = messageOf(error)
  if (error instanceof VURaziError) {
    const { code, status } = error
    const shownMessage = message.slice(0, LOGGED_MESSAGE_LENGTH)
    log.warn(`${TAG} ${action} http_failed`, { code, status: status ?? -1, message: shownMessage })
    return new MeetingNotesApiError(message, status, code, error)
  }
  log.error(`${TAG} ${action} unexpected_error`, error)
  return new MeetingNotesApiError(message, -1, 'NetworkError', error)
}

/**
 * A status that is missing, null or the number 0 means success. The comparison is strict, so the
 * text "0" counts as a failure. With { status: 3, message: "Busy" } the error says "Busy" and has
 * status 3.
 */
const readEnvelope = (action: string, body: unknown): WireRecord => {
  if (!isRecord(body)) {
    log.warn(`${TAG} ${action} unexpected_response_shape`, {
      type: Array.isArray(body) ? 'list' : typeof body,
    })
    throw new MeetingNotesApiError(`${action}: server returned non-object`)
  }
  const { status, message, data } = body
  if (status === undefined || status === null || status === 0) return recordOf(data)
  throw new MeetingNotesApiError(filledText(message) ?? `${action} failed`, finiteNumber(status))
}

/**
 * Only the task id is required, since the web address is built from it. Other fields fall back one
 * by one: an unknown origin is read as "other", and an unknown match as "explicit".
 */
export const parseCalendarMeetingNote = (
  row: unknown,
  webAddressOf: (taskId: string) => string,
): CalendarMeetingNote | null => {
  const note = recordOf(row)
  const taskId = filledText(note.task_id)
  if (!taskId) return null
  return {
    taskId,
    title: wireText(note.title),
    status: wireText(note.status),
    summaryPreview: filledText(note.summary_preview) ?? null,
    audioDurationSec: finiteNumber(note.audio_duration) ?? null,
    createdAt: wireTime(note.created_at) ?? null,
    origin: wordOf(['bot', 'device'], note.origin) ?? 'other',
    matchedBy: wordOf(['auto_time_overlap'], note.matched_by) ?? 'explicit',
    webUrl: webAddressOf(taskId),
  }
}

/**
 * An item whose task is blank is dropped: "  " is trimmed to "", and the result is null.
 */
export const parseMeetingNoteActionItem = (row: unknown): MeetingNoteActionItem | null => {
  const item = recordOf(row)
  const task = wireText(item.task).trim()
  if (!task) return null
  // The names and the array below must stay in the same order. The defaults replace undefined, so
  // a field without text becomes null.
  const [assignee = null, deadline = null, priority = null] = [
    item.assignee,
    item.deadline,
    item.priority,
  ].map(filledText)
  return { task, assignee, deadline, priority }
}
