// Sends one message through the user's own mail server and stores its copy in Sent. Uses the application's
// own connection code.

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
 * The result of an attempt to send. Only after "out of reach", "refused login" and "put off" is it certain
 * that the message has not left, so that it may be tried again.
 */
export type Delivery = Readonly<
  | { kind: 'taken' | 'out of reach' }
  | { kind: 'taken for some'; refused: readonly string[] }
  | { kind: 'refused login' | 'put off' | 'refused' | 'unknown'; reason: string }
>

/**
 * Composes the message with the present date. Throws when a recipient's address is invalid or a file is
 * missing.
 */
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
  // The message is larger than the server allows, so the SMTP client has not even tried.
  if (rawCode(cause) === 'EMESSAGE') return { kind: 'refused', reason }
  if (!hasAnswered) return { kind: 'out of reach' }
  // Codes below 500 mean that the message may be tried again.
  const mayPass = responseCode < 500
  if (code === 'needs_reauth') return mayPass ? { kind: 'out of reach' } : { kind: 'refused login', reason }
  return { kind: mayPass ? 'put off' : 'refused', reason }
}

/** Stores the copy of a sent message. Repeated calls store it only once. */
export const fileSentCopy = async (login: AccountLogin, raw: Buffer, messageId: string): Promise<void> => {
  if (imapProviderQuirks(login).smtpSavesSent) return
  await withMailbox(login, imap => imap.appendSent(raw, messageId))
}

/** Whether the message is in Sent. Throws when the server cannot be reached. */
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

/**
 * Opens a connection to the mailbox, which the caller has to close. Callers must also pause between refused
 * logins themselves.
 */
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
