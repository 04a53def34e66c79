// One scheduled message on its way through the user's own mail server, with the client's own connection code.

import { clearAuthFailures } from '#main/mail-api/direct/auth-failure-gate.ts'
import { rawCode } from '#main/mail-api/direct/classify-failure.ts'
import { sanitizedLoginFailureText } from '#main/mail-api/direct/imap/imap-connect.ts'
import { createNativeImap } from '#main/mail-api/direct/imap/imap-session.ts'
import type { NativeImap } from '#main/mail-api/direct/native-imap.ts'
import { NativeMailError } from '#main/mail-api/direct/native-mail-error.ts'
import { imapProviderQuirks } from '#main/mail-api/direct/provider-quirks.ts'
import {
  type ComposedMessage,
  composeMessage,
  loadAttachments,
} from '#main/mail-api/direct/smtp/compose-message.ts'
import { SmtpConnection } from '#main/mail-api/direct/smtp/smtp-connection.ts'
import { readOriginal } from '#main/mail-api/direct/smtp/smtp-sender.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { SampleAttachment } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'
import { senderSettings } from '../accounts.ts'
import { readFileBytes } from '../files.ts'
import { credentialsOf, type ImapAccount } from '../imap/imap-accounts.ts'
import { holdsMessage } from '../imap/mail-server.ts'
import type { Outgoing } from './outgoing.ts'

export type AccountLogin = ImapAccount & Readonly<{ password: string }>

export type ScheduledContent = Readonly<{
  asked: Outgoing
  messageId: string
  attachments: readonly SampleAttachment[]
}>

/**
 * Only a message that is "out of reach", met a "refused login" or was "put off" by the server has certainly not left and
 * may be tried again.
 */
export type Delivery = Readonly<
  | { kind: 'taken' | 'out of reach' }
  | { kind: 'taken for some'; refused: readonly string[] }
  | { kind: 'refused login' | 'put off' | 'refused' | 'unknown'; reason: string }
>

/** Dated now. Throws when a recipient is no address, or a file is gone. */
export const composeScheduled = async (
  store: UserStore,
  { accountId, address }: Pick<ImapAccount, 'accountId' | 'address'>,
  { asked, messageId, attachments }: ScheduledContent,
): Promise<ComposedMessage> => {
  const files = attachments.map(({ isInline, ...file }) => ({ ...file, isInline: isInline ?? false }))
  const loaded = await loadAttachments(files, async ({ id, filename }) => {
    const file = attachments.find(candidate => candidate.id === id)
    const bytes = file && (await readFileBytes(store, file))
    if (!bytes) throw new Error(`The file ${filename} is gone`)
    return bytes
  })
  const mail = {
    to: asked.to,
    cc: asked.cc,
    bcc: asked.bcc,
    subject: asked.subject,
    body: asked.body,
    contentType: asked.content_type === 'text/plain' ? 'plain' : 'html',
    inReplyTo: asked.in_reply_to,
    references: asked.references,
  } as const
  const senderName = store.of(senderSettings).get(accountId)?.senderName ?? ''
  return composeMessage(mail, loaded, { senderAddress: address, senderName, messageId })
}

export const deliverBySmtp = async (login: AccountLogin, message: ComposedMessage): Promise<Delivery> => {
  const connection = new SmtpConnection(login)
  try {
    const { refused } = await connection.deliver(message)
    return refused.length > 0 ? { kind: 'taken for some', refused } : { kind: 'taken' }
  } catch (error) {
    return readFailure(error, login)
  } finally {
    connection.close()
  }
}

const readFailure = (error: unknown, login: AccountLogin): Delivery => {
  const { code, cause } = error instanceof NativeMailError ? error : { code: undefined, cause: error }
  const { responseCode } = recordOf(cause)
  const hasAnswered = typeof responseCode === 'number'
  const reason = sanitizedLoginFailureText(cause, login)
  if (code === 'send_outcome_unknown') return { kind: hasAnswered ? 'refused' : 'unknown', reason }
  if (code === 'upload_interrupted') return { kind: 'put off', reason }
  // The client knows how much the server takes, and does not even ask.
  if (rawCode(cause) === 'EMESSAGE') return { kind: 'refused', reason }
  if (!hasAnswered) return { kind: 'out of reach' }
  // Numbers below 500 ask for another try.
  const mayPass = responseCode < 500
  if (code === 'needs_reauth') return mayPass ? { kind: 'out of reach' } : { kind: 'refused login', reason }
  return { kind: mayPass ? 'put off' : 'refused', reason }
}

/** Once, however often it is called. */
export const fileSentCopy = async (login: AccountLogin, raw: Buffer, messageId: string): Promise<void> => {
  if (imapProviderQuirks(login).smtpSavesSent) return
  await withMailbox(login, imap => imap.appendSent(raw, messageId))
}

/** Whether the message lies in Sent. Throws when the server cannot be asked. */
export const hasSentCopy = async (
  store: UserStore,
  login: AccountLogin,
  messageId: string,
): Promise<boolean> => {
  const folder = await withMailbox(login, imap => imap.destination('sent'))
  return holdsMessage(store, login, folder, messageId)
}

export const readOriginalMail = (login: AccountLogin, messageRef: string) =>
  withMailbox(login, imap => readOriginal(imap, messageRef))

/** Whoever opens it also closes it, and keeps the pauses between refused logins. */
export const openMailbox = (login: AccountLogin): NativeImap => {
  clearAuthFailures(login.accountId)
  return createNativeImap(credentialsOf(login, login.password))
}

const withMailbox = async <Result>(
  login: AccountLogin,
  work: (imap: NativeImap) => Promise<Result>,
): Promise<Result> => {
  const imap = openMailbox(login)
  try {
    return await work(imap)
  } finally {
    imap.close()
  }
}
