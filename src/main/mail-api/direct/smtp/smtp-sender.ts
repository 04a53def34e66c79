// Sends the mail of one IMAP account from this device, and makes sure that one copy of it is in Sent.

import { setTimeout as pause } from 'node:timers/promises'
import { getLogger } from '#main/foundation/logger.ts'
import { addressSet } from '#shared/mail/addresses.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { errorCode } from '../classify-failure.ts'
import { assertNotOffline } from '../imap/imap-connect.ts'
import type { DecodedEmail } from '../mime/decoded-email.ts'
import type { NativeImap, SentCopyProbe } from '../native-imap.ts'
import { NativeMailError, sessionEnded } from '../native-mail-error.ts'
import { imapProviderQuirks } from '../provider-quirks.ts'
import { composeMessage, loadAttachments } from './compose-message.ts'
import type { NativeSendResult, NativeSmtp, OutgoingMail } from './native-smtp.ts'
import { SmtpConnection } from './smtp-connection.ts'
import { createUnfiledCopies } from './unfiled-copies.ts'

type Session = Pick<
  NativeImap,
  'credentials' | 'read' | 'appendSent' | 'findProviderSentCopy' | 'dropFreeConnections'
>
type SentCopy = Pick<NativeSendResult, 'messageId' | 'sentCopyStatus'>

const SENT_COPY_ATTEMPTS = 2
const SENT_COPY_RETRY_MS = 1500

const log = getLogger('main')

/**
 * Connects with the first message. Sent copies that cannot be filed at once wait in `copiesFolder`, or in
 * memory without one.
 */
export const createNativeSmtp = (imap: Session, copiesFolder?: string): NativeSmtp => {
  const { credentials, appendSent } = imap
  const connection = new SmtpConnection(credentials)
  const closing = new AbortController()
  const unfiledCopies = createUnfiledCopies({ appendSent, folder: copiesFolder, signal: closing.signal })
  const abandoning = new AbortController()

  /** Rejects when the sends are abandoned, or were abandoned before. */
  const unlessAbandoned = async <Result>(work: Promise<Result>): Promise<Result> => {
    const { promise, reject } = Promise.withResolvers<never>()
    const fail = () => reject(sessionEnded())
    abandoning.signal.addEventListener('abort', fail)
    if (abandoning.signal.aborted) fail()
    try {
      return await Promise.race([work, promise])
    } finally {
      abandoning.signal.removeEventListener('abort', fail)
    }
  }

  const assertUsable = (): void => {
    if (closing.signal.aborted) throw sessionEnded()
    assertNotOffline()
  }

  /** The relay files its copy while it answers DATA, and the answer can come first. */
  const _providerSentCopy = async (probe: SentCopyProbe): Promise<string | null> => {
    for (let attempt = 1; attempt <= SENT_COPY_ATTEMPTS; attempt++) {
      if (attempt > 1) await pause(SENT_COPY_RETRY_MS)
      if (closing.signal.aborted) return null
      const messageId = await imap.findProviderSentCopy(probe)
      if (messageId) return messageId
    }
    return null
  }

  /** A copy that was filed although its answer was lost is found by its Message-ID. */
  const appendSentCopy = async (raw: Buffer, messageId: string) => {
    try {
      return await imap.appendSent(raw, messageId)
    } catch (error) {
      if (closing.signal.aborted || errorCode(error) === 'provider_rejected') throw error
      await pause(SENT_COPY_RETRY_MS)
      return imap.appendSent(raw, messageId)
    }
  }

  /** Never rejects, since the message has been sent. */
  const secureSentCopy = async (raw: Buffer, messageId: string, probe: SentCopyProbe): Promise<SentCopy> => {
    const { smtpSavesSent } = imapProviderQuirks(credentials)
    // The upload can take minutes, and the process may be killed meanwhile.
    const copy = smtpSavesSent ? null : await unfiledCopies.keep(raw, messageId)
    try {
      if (copy) {
        const sentCopyStatus = await unlessAbandoned(appendSentCopy(raw, messageId))
        await copy.remove()
        return { messageId, sentCopyStatus }
      }
      const filedId = await _providerSentCopy(probe)
      if (filedId) return { messageId: filedId, sentCopyStatus: 'provider_saved' }
    } catch (error) {
      log.warn('[NativeMail] Sent copy failed', {
        accountId: shortHash(credentials.account_id),
        code: errorCode(error),
      })
      if (errorCode(error) === 'provider_rejected') await copy?.remove()
      else if (copy) unfiledCopies.retry(copy, error)
    }
    return { messageId, sentCopyStatus: 'unknown' }
  }

  return {
    async send(mail, messageId, download, options) {
      assertUsable()
      const senderAddress = credentials.email
      if (mail.fromAddress && mail.fromAddress.toLowerCase() !== senderAddress.toLowerCase())
        throw new NativeMailError('invalid_request', 'IMAP send must use the connected mailbox identity')
      const attachments = await unlessAbandoned(loadAttachments(mail.attachments ?? [], download))
      const threaded = await unlessAbandoned(addReplyHeaders(imap, mail))
      const message = await composeMessage(threaded, attachments, { ...options, senderAddress, messageId })
      const recipients = [...addressSet([...mail.to, ...(mail.cc ?? [])])]
      const probe = { subject: mail.subject, recipients, sentAtMs: Date.now() }

      assertUsable()
      const { refused } = await connection.deliver(message).catch((error: unknown) => {
        // Otherwise the open IMAP connections would continue with an old password, and the user would not be
        // asked for the new one.
        if (errorCode(error) === 'needs_reauth') imap.dropFreeConnections()
        throw error
      })
      const copy = await secureSentCopy(message.raw, messageId, probe)
      if (refused.length > 0)
        throw new NativeMailError(
          'send_outcome_unknown',
          'SMTP accepted only some recipients. Check Sent before trying again.',
          { refusedRecipients: refused },
        )
      const isProvisional = imapProviderQuirks(credentials).rewritesMessageId && copy.messageId === messageId
      return { ...copy, platform: 'imap', ...(isProvisional && { messageIdProvisional: true }) }
    },

    close() {
      closing.abort()
      connection.close()
    },

    abandon() {
      closing.abort()
      abandoning.abort()
      connection.abandon()
    },
  }
}

/** Moved or deleted since, or too large. Another attempt would fail as well. */
const UNREADABLE_CODES = ['not_found', 'history_expired', 'message_too_large']

/** Returns null when the message can no longer be read. */
export const readOriginal = (imap: Pick<NativeImap, 'read'>, ref: string): Promise<DecodedEmail | null> =>
  imap.read(ref).catch((error: unknown) => {
    if (UNREADABLE_CODES.includes(errorCode(error))) return null
    throw error
  })

/**
 * A reply is also sent when its original can no longer be read, since only its place in the conversation
 * depends on it.
 */
const addReplyHeaders = async (imap: Session, mail: OutgoingMail): Promise<OutgoingMail> => {
  if (mail.inReplyTo || !mail.replyToMessageId) return mail
  const original = await readOriginal(imap, mail.replyToMessageId)
  if (!original?.messageId) return mail
  const { messageId, references } = original
  return { ...mail, inReplyTo: messageId, references: [...references, messageId] }
}
