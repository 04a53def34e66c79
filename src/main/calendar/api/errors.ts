import { CALENDARS_CHANGED } from '#shared/calendar/constants.ts'

/** The one error of every calendar request. */
export class CalendarApiError extends Error {
  override readonly name: string = 'CalendarApiError'
  /** -1 for what this application finds out itself; else that of the server's envelope, or of HTTP. */
  readonly status: number
  /** The server's own word for what happened, such as "event_not_found". */
  readonly code?: string

  constructor(message: string, status = -1, code?: string, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause })
    this.status = status
    if (code !== undefined) this.code = code
  }
}

/** For the log. The message stays out of it: that can name people and meetings. */
export const failureValues = (error: unknown): Readonly<{ status: number | string; code: string }> => {
  const { status = 'unknown', code = 'none' } = error instanceof CalendarApiError ? error : {}
  return { status, code }
}

/** The answer belongs to mailboxes or to a user that no longer hold. It is dropped, never shown or stored. */
export class ImapCalendarSessionChangedError extends Error {
  override readonly name = 'ImapCalendarSessionChangedError'

  constructor() {
    super(CALENDARS_CHANGED)
  }
}
