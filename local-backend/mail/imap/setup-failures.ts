// The routes below `imap-smtp/` fail without the envelope.

import { type Answer, json } from '../../answers.ts'

export const setupFailure = (httpStatus: number, code: string, message: string, more: object = {}): Answer =>
  json({ detail: { code, message, ...more } }, httpStatus)

export const noSuchImapAccount = (): Answer =>
  setupFailure(404, 'account_not_found', 'This mailbox is not connected')
