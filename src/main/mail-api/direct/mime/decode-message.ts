// Turns the row of a FETCH into the record that the rest of the application shows.

import { setImmediate as nextTurn } from 'node:timers/promises'
import { getLogger } from '#main/foundation/logger.ts'
import { imapRfcThreadId } from '#shared/mail/imap-thread-ids.ts'
import { cutText } from '#shared/text/cut.ts'
import { readHtmlBody } from '../../html-body.ts'
import { IMAP_LOG_TAG } from '../imap/imap-connect.ts'
import { importInSteps } from '../import-in-steps.ts'
import { messageRef } from '../message-ref.ts'
import { imapProviderQuirks } from '../provider-quirks.ts'
import { attachmentParts, isEmbeddedImage, withDecodedSizes } from './attachment-parts.ts'
import type { DecodedEmail, DecodingAccount, FetchedRow } from './decoded-email.ts'
import type { ParsedMessage } from './parse-message.ts'

const SNIPPET_LENGTH = 240
const EPOCH = new Date(0).toISOString()

/** How long decoding may block the main loop before other work gets its turn. */
const TURN_MS = 8

const log = getLogger('main')

/** Loaded at first use, since the tables of the character sets would slow down every start. */
let parserModule: Promise<typeof import('./parse-message.ts')> | undefined
const loadParser = () => (parserModule ??= importParser())

const importParser = async () => {
  await importInSteps([() => import('nodemailer/lib/addressparser'), () => import('./choose-codec.ts')])
  return import('./parse-message.ts')
}

/** Throws when the parser refuses the message. */
export const decodeMessage = async (
  row: FetchedRow,
  folder: string,
  validity: number,
  account: DecodingAccount,
  maxHtmlLength?: number,
): Promise<DecodedEmail> => {
  const { parseMessage } = await loadParser()
  const parsed = await parseMessage(row, account.charset_hints, maxHtmlLength)
  return buildEmail(row, parsed, folder, validity, account)
}

/**
 * For listings and conversations, which one crafted message must not stop: shows a message that cannot be
 * decoded from its envelope and flags, without a body.
 */
export const decodeOrUseEnvelope: typeof decodeMessage = async (
  row,
  folder,
  validity,
  account,
  maxHtmlLength,
) => {
  try {
    return await decodeMessage(row, folder, validity, account, maxHtmlLength)
  } catch (error) {
    const { parseEnvelope } = await loadParser()
    const email = buildEmail(row, parseEnvelope(row), folder, validity, account)
    log.warn(`${IMAP_LOG_TAG} Message not decoded, shown from its envelope`, { id: email.id }, error)
    return email
  }
}

/** Decodes all rows of a FETCH in their order, with pauses for the main loop. */
export const decodeMessages = async (
  rows: readonly FetchedRow[],
  folder: string,
  validity: number,
  account: DecodingAccount,
  maxHtmlLength?: number,
): Promise<DecodedEmail[]> => {
  const emails: DecodedEmail[] = []
  let turnStartMs = performance.now()
  for (const row of rows) {
    emails.push(await decodeOrUseEnvelope(row, folder, validity, account, maxHtmlLength))
    if (performance.now() - turnStartMs < TURN_MS) continue
    await nextTurn()
    turnStartMs = performance.now()
  }
  return emails
}

/** Returns the readable text of HTML. */
export const htmlToText = async (html: string): Promise<string> => {
  const { textOfHtml } = await loadParser()
  return (await textOfHtml(html))?.trim() ?? ''
}

const buildEmail = (
  row: FetchedRow,
  { fields, body }: ParsedMessage,
  folder: string,
  validity: number,
  account: DecodingAccount,
): DecodedEmail => {
  const id = messageRef(account.account_id, folder, validity, row.uid)
  const { messageId, inReplyTo, references } = fields
  const receivedAt = receivedAtOf(row)
  const attachments = withDecodedSizes(attachmentParts(row.bodyStructure), body?.attachments ?? [])
  return {
    id,
    threadId: imapRfcThreadId(account.account_id, references, inReplyTo, messageId) ?? id,
    accountId: account.account_id,
    accountEmail: account.email,
    platform: 'imap',
    subject: fields.subject || row.envelope?.subject || '',
    snippet: cutText(previewOf(body?.text ?? ''), SNIPPET_LENGTH),
    from: fields.from.join(', '),
    to: fields.to,
    cc: fields.cc,
    bcc: fields.bcc,
    replyTo: fields.replyTo.join(', ') || null,
    date: fields.date ?? receivedAt ?? EPOCH,
    ...(receivedAt && { receivedAt }),
    unread: !row.flags?.has('\\Seen'),
    isStarred: row.flags?.has('\\Flagged') ?? false,
    isDraft: row.flags?.has('\\Draft') ?? false,
    folderId: folder,
    labels: [folder],
    hasAttachments: !attachments.every(isEmbeddedImage),
    attachments,
    ...(body && { textBody: body.text, htmlBody: body.html && readHtmlBody(body.html, body.text) }),
    ...(messageId && { messageId }),
    ...(inReplyTo && { inReplyTo }),
    references,
    ...(fields.canUnsubscribe && { unsubscribe: true }),
    ...(imapProviderQuirks(account).rewritesMessageId && { imapRelayRewritesId: true }),
    ...(body?.calendarData !== undefined && { calendarData: body.calendarData }),
  }
}

/**
 * Text made from HTML contains the addresses of pictures and links in brackets, and that of a linked picture
 * after them.
 */
const ADDRESSES = /(?:\[(?:(?:https?|cid|data|mailto|tel):|www\.)[^[\]\s]*\])+(?:https?:\/\/\S+)?/gi

const previewOf = (text: string): string =>
  text
    .replace(ADDRESSES, '')
    .replace(/\s+/g, ' ')
    // Removes the blank that an address has left between a word and its punctuation mark.
    .replace(/ ([.,;])(?= |$)/g, '$1')

const receivedAtOf = ({ internalDate }: FetchedRow): string | undefined => {
  if (!(internalDate instanceof Date)) return internalDate || undefined
  return Number.isNaN(internalDate.getTime()) ? undefined : internalDate.toISOString()
}
