import { CALENDARS_CHANGED } from '#shared/calendar/constants.ts'

/** The error that every calendar request throws. */
export class CalendarApiError extends Error {
  override readonly name: string = 'CalendarApiError'
  /** -1 when the application has found the error itself, otherwise the status of the server's envelope or of HTTP. */
  readonly status: number
  /** The server's name for the error, such as "event_not_found". */
  readonly code?: string

  constructor(message: string, status = -1, code?: string, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause })
    this.status = status
    if (code !== undefined) this.code = code
  }
}

/** Describes a failure for the log. The message is left out, because it can name people and meetings. */
export const failureValues = (error: unknown): Readonly<{ status: number | string; code: string }> => {
  const { status = 'unknown', code = 'none' } = error instanceof CalendarApiError ? error : {}
  return { status, code }
}

/** Thrown when the accounts or the user have changed during a read. The answer is dropped, never shown or stored. */
export class ImapCalendarSessionChangedError extends Error {
  override readonly name = 'ImapCalendarSessionChangedError'

  constructor() {
    super(CALENDARS_CHANGED)
  }
}
