// Failures of the routes below `imap-smtp/`, which have another form than those of all other routes.

import { type Answer, json } from '../../answers.ts'

export const setupFailure = (httpStatus: number, code: string, message: string, more: object = {}): Answer =>
  json({ detail: { code, message, ...more } }, httpStatus)

export const noSuchImapAccount = (): Answer =>
  setupFailure(404, 'account_not_found', 'This mailbox is not connected')
