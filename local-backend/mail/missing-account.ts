import { type Answer, json } from '../answers.ts'

/** The answer for a mailbox that the user has not connected. */
export const notConnected = (): Answer =>
  json(
    { status: 'error', error_code: 'account_not_connected', message: 'This mailbox is not connected' },
    403,
  )
