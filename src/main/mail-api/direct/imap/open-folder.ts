// UIDs are only valid together with the UIDVALIDITY they were given under, so a folder is always opened with
// it.

import type { ImapFlow, MailboxObject } from 'imapflow'
import { recordOf } from '#shared/outside-values.ts'
import { NativeMailError } from '../native-mail-error.ts'

export type OpenFolder = Readonly<{ path: string; validity: number; mailbox: MailboxObject }>

/** Opens a folder read-only, whatever its UIDVALIDITY is now. */
export const examineFolder = async (client: ImapFlow, path: string): Promise<OpenFolder> => {
  const mailbox = await client.mailboxOpen(path, { readOnly: true })
  const validity = parseValidity(mailbox.uidValidity)
  if (validity === undefined) throw new NativeMailError('history_expired', 'Provider omitted UIDVALIDITY')
  return { path, validity, mailbox }
}

/** Opens the folder of messages whose ids are known. */
export const _select = async (
  client: ImapFlow,
  path: string,
  validity: number,
  options: Readonly<{ readOnly: boolean }>,
): Promise<void> => {
  const mailbox = await client.mailboxOpen(path, options)
  if (parseValidity(mailbox.uidValidity) !== validity)
    throw new NativeMailError('history_expired', 'IMAP UIDVALIDITY changed')
}

/**
 * Whether the server refuses to open the folder and does not list it either. Also accepts an error of the
 * mail API.
 */
export const isMissingFolder = (error: unknown): boolean =>
  [error, recordOf(error).cause].some(each => recordOf(each).mailboxMissing === true)

export const parseValidity = (reported: bigint | undefined): number | undefined => {
  const validity = Number(reported)
  return Number.isSafeInteger(validity) && validity >= 0 ? validity : undefined
}
