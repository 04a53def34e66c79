import { Refusal } from '../answers.ts'

/** With its code where the calendar API has it. */
export const calendarRefusal = (httpStatus: number, code: string, message: string): Refusal =>
  new Refusal(httpStatus, code, message, { error_code: code })
