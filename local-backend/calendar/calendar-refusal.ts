import { Refusal } from '../answers.ts'

/** Refuses a request, with the error code in the field that the calendar API uses. */
export const calendarRefusal = (httpStatus: number, code: string, message: string): Refusal =>
  new Refusal(httpStatus, code, message, { error_code: code })
