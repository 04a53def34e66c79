// Collects everything that a scheduled message needs, so that it can still be sent when the mail that it
// answers or forwards has been moved or deleted.

import { randomUUID } from 'node:crypto'
import type { NativeImap } from '#main/mail-api/direct/native-imap.ts'
import { NativeMailError } from '#main/mail-api/direct/native-mail-error.ts'
import { messageOf } from '#shared/outside-values.ts'
import { Refusal } from '../../answers.ts'
import { textOfHtml } from '../../html-text.ts'
import type { SampleAttachment } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'
import { accountTroubles, assertProviderAdmits } from '../accounts.ts'
import { deleteStoredFiles, findStoredFile, PRIVATE_URL_PREFIX, storedFiles } from '../files.ts'
import { type ImapAccount, imapAccounts } from '../imap/imap-accounts.ts'
import { assertDeliverable, contentOf, finalRefusal, type Outgoing, senderOf } from './outgoing.ts'
import type { SmtpPlan } from './smtp-sends.ts'
import { createMessageId } from './travelling-mail.ts'

type AttachmentEntry = NonNullable<Outgoing['attachments']>[number]

/** Prepares a message for a real mail server. Refuses one that could not be sent later either. */
export const planSmtpSend = async (
  store: UserStore,
  account: ImapAccount,
  given: Outgoing,
): Promise<Omit<SmtpPlan, 'dueAt'>> => {
  const { accountId, address } = account
  const provider = 'imap'
  assertDeliverable(given)
  // Called only for its refusal of a foreign sender address. The result is dropped, so the empty
  // owner name has no effect.
  senderOf(store, { accountId, provider, owner: { name: '', address } }, given.from_address)
  const asked = await addOriginal(store, account, given)

  const attachments: SampleAttachment[] = []
  // Holds only the files that this call has copied from other mail. Files that the request named
  // by a storage URL existed before and must survive a failure here.
  const copiedFileIds: string[] = []
  const messageId = asked.rfc_message_id ?? createMessageId(address)
  const otherMail = openOtherMail(store, account)
  try {
    for (const entry of asked.attachments ?? []) {
      const file = await keepFile(store, otherMail, entry)
      attachments.push(file)
      if (!entry.storage_url) copiedFileIds.push(file.id)
    }
    // Composes the message once as a trial and drops the result, so that an invalid address or a
    // missing file is reported now and not when the message is due.
    const { composeScheduled } = await import('./smtp-delivery.ts')
    await composeScheduled(store, account, { asked, messageId, attachments }).catch(error => {
      throw finalRefusal('message_not_sendable', messageOf(error))
    })
  } catch (error) {
    // No plan will refer to the copies after a failure, so nothing else would remove them.
    await deleteStoredFiles(store, copiedFileIds)
    throw error
  } finally {
    otherMail.close()
  }
  // The snippet comes from `given`, because the body of `asked` may already contain the quote.
  return {
    account: { accountId, provider, address },
    asked,
    messageId,
    message: { snippet: contentOf(given).snippet, attachments },
    copiedFileIds,
  }
}

/**
 * Adds what is missing of the original message. The agent may name it only by its id. The answer needs it for
 * its place in the conversation and for the quote.
 */
const addOriginal = async (store: UserStore, account: ImapAccount, asked: Outgoing): Promise<Outgoing> => {
  // Only an answer needs a place in the conversation; a forward asks the server just for its
  // quote. When nothing is missing, the request is returned unchanged and no connection is opened.
  const { reply_to_message_id: answeredId, include_original: isQuoteMissing } = asked
  const originalId = answeredId ?? asked.forward_from_message_id
  const isPlaceMissing = answeredId !== undefined && !asked.in_reply_to
  if (!originalId || !(isQuoteMissing || isPlaceMissing)) return asked
  const notAsked = new Refusal(
    503,
    'provider_unavailable',
    'The mail server could not be asked for the original',
  )
  const password = store.of(imapAccounts).passwordOf(account.accountId)
  if (!password) throw notAsked
  const { readOriginalMail } = await import('./smtp-delivery.ts')
  const original = await readOriginalMail({ ...account, password }, originalId).catch(error => {
    // This makes the application ask the user for a new login.
    if (error instanceof NativeMailError && error.code === 'needs_reauth')
      store.of(accountTroubles).set(account.accountId, { needsReauth: true })
    // If this throws, its own refusal reaches the caller in place of the general one below.
    assertProviderAdmits(store, account.accountId)
    throw notAsked
  })
  // An answer still makes sense without its original, so it goes on without quote and place. A
  // forward would have lost its content and is refused.
  if (!original) {
    if (answeredId) return asked
    throw finalRefusal('original_not_found', 'The message to forward can no longer be read')
  }
  const { messageId, references, htmlBody: html = null } = original
  const text = original.textBody ?? textOfHtml(html ?? '')
  // Without a quote to add, `contentOf` gives back the body as it was, so the same line serves
  // both cases. The quote becomes part of the body, and the original is not needed again later.
  const { written } = contentOf(asked, isQuoteMissing ? { html, text } : undefined)
  // The original's own id goes to the end of its references: an answer to C, which refers to A and
  // B, gets A, B, C.
  return {
    ...asked,
    body: written.html ?? written.text,
    ...(isPlaceMissing && messageId && { in_reply_to: messageId, references: [...references, messageId] }),
  }
}

type OtherMail = ReturnType<typeof openOtherMail>

/**
 * Reads files of other mail with a single login: a quote can contain a dozen pictures, and the application
 * does not wait long.
 */
const openOtherMail = (store: UserStore, account: ImapAccount) => {
  // Stays unset until the first file is read, so a message without files from other mail causes no
  // login here. The caller has to call `close` in every case.
  let mailbox: NativeImap | undefined
  return {
    async readFile(messageRef: string, part: string) {
      const { openMailbox } = await import('./smtp-delivery.ts')
      const password = store.of(imapAccounts).passwordOf(account.accountId)
      if (!password) throw new Error('The keychain is locked')
      // Later files reuse the open connection: twelve pictures need one login, not twelve.
      mailbox ??= openMailbox({ ...account, password })
      return mailbox.attachment(messageRef, part)
    },
    close: () => mailbox?.close(),
  }
}

/**
 * Turns an entry into a file that no longer depends on other mail. A stored file is used as it is,
 * anything else is copied. The name and type in the entry take precedence, but an empty type falls
 * back to that of the file.
 */
const keepFile = async (
  store: UserStore,
  otherMail: OtherMail,
  entry: AttachmentEntry,
): Promise<SampleAttachment> => {
  const { filename, storage_url: address } = entry
  const file = address ? findStoredFile(store, address) : await copyFromMail(store, otherMail, entry)
  if (!file) throw finalRefusal('attachment_not_found', `The file ${filename} is not there`)
  return {
    ...file,
    filename,
    mimeType: entry.content_type || file.mimeType,
    storageUrl: address ?? file.storageUrl,
    contentId: entry.content_id,
    isInline: entry.is_inline,
  }
}

/**
 * Copies a file out of another message into the user's own storage. Returns undefined when the
 * entry names no source or the source no longer exists, which `keepFile` turns into a final
 * refusal.
 */
const copyFromMail = async (
  store: UserStore,
  otherMail: OtherMail,
  { source_message_id: messageRef, source_attachment_id: part, filename }: AttachmentEntry,
): Promise<SampleAttachment | undefined> => {
  if (!messageRef || !part) return undefined
  const found = await otherMail.readFile(messageRef, part).catch(error => {
    // Only a missing file counts as absent. Other failures, such as a locked keychain or a lost
    // connection, say nothing about the file and lead to a 503.
    if (error instanceof NativeMailError && error.code === 'not_found') return undefined
    throw new Refusal(503, 'provider_unavailable', 'The mail server could not be asked for a file')
  })
  if (!found) return undefined
  const { content, mimeType } = found
  const id = randomUUID()
  // The content is stored before the record, so a record never points to an upload that failed.
  // The id of the record is also the end of the URL and the id that `planSmtpSend` collects for
  // the cleanup.
  const uploadId = await store.uploads.add(content)
  const file = { id, uploadId, filename, mimeType, size: content.length }
  store.of(storedFiles).set(id, file)
  return { ...file, storageUrl: PRIVATE_URL_PREFIX + id }
}
