// Opens the session of an IMAP account, on Dovecot or on a scripted server. It closes with the test.

import { resetAuthFailureState } from '#main/mail-api/direct/auth-failure-gate.ts'
import { createNativeImap } from '#main/mail-api/direct/imap/imap-session.ts'
import { messageRef } from '#main/mail-api/direct/message-ref.ts'
import type { MailCredentials, MailEndpoint } from '#main/mail-api/direct/runtime/mail-credentials.ts'
import { afterUse } from '../after-use.ts'
import { mailAccount } from './mail-account.ts'
import { credentialsFor, trustTestAuthority } from './mail-credentials.ts'
import { connectOtherClient } from './other-client.ts'
import { scriptedImapServer } from './scripted-imap-server.ts'

type Delivery = Readonly<{ folder?: string; flags?: string[]; arrivedAt?: Date }>

export const openSession = (credentials: MailCredentials) => {
  trustTestAuthority()
  const imap = createNativeImap(credentials)
  afterUse(() => {
    imap.close()
    resetAuthFailureState()
  })
  return imap
}

/** Opens a session with a new mailbox on Dovecot. `other` is a second mail program of the same user. */
export const openImap = async (
  changes: Partial<MailCredentials> = {},
  tls: MailEndpoint['tls'] = 'implicit',
) => {
  const account = mailAccount()
  const credentials = { ...credentialsFor(account, tls), ...changes }
  const imap = openSession(credentials)
  const other = await connectOtherClient(account)

  /** Puts a message into a folder and returns its id. */
  const deliver = async (source: string | Buffer, { folder = 'INBOX', flags, arrivedAt }: Delivery = {}) => {
    const { uid, uidValidity } = (await other.append(folder, source, flags, arrivedAt)) || {}
    if (!uid) throw new Error(`Dovecot took no message into ${folder}`)
    return messageRef(credentials.account_id, folder, Number(uidValidity), uid)
  }
  return { imap, credentials, account, other, deliver }
}

/**
 * Opens a session with a scripted server. `sent` returns the commands that match. `ref` is the id of a message under
 * UIDVALIDITY 1.
 */
export const openScriptedImap = async (
  changes: Partial<MailCredentials> = {},
  capabilities: string[] = [],
) => {
  const server = await scriptedImapServer({ capabilities })
  const credentials = { ...credentialsFor(server), ...changes }
  return {
    imap: openSession(credentials),
    credentials,
    server,
    sent: (pattern: RegExp) => server.commands.map(({ text }) => text).filter(text => pattern.test(text)),
    ref: (uid: number, folder = 'INBOX') => messageRef(credentials.account_id, folder, 1, uid),
  }
}

export const plainMessage = (subject: string, body = 'Hello'): string =>
  `From: Ben <ben@mail.test>\r\nSubject: ${subject}\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n${body}\r\n`
