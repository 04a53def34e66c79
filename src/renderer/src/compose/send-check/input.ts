// Builds what the review is told of the message, and the text that tells whether the message has changed since.

import { isFromSelf } from '#shared/mail/addresses.ts'
import type { SendCheckInput, SendCheckThreadUpdate } from '#shared/send-check/draft.ts'
import type { ComposeAttachmentRef, ComposerMode } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { buildQuoteContent } from '../quote-block.ts'
import { isQuoteEdited } from '../unedited-rule.ts'
import { sendCheckBodyFacts } from './body-facts.ts'
import { describeMessage, sendCheckBody } from './body-text.ts'

export type SendCheckSource = Readonly<{
  locale: string
  mode: ComposerMode
  from: string
  selfAddresses: readonly string[]
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  subject: string
  bodyHtml: string
  attachments: readonly ComposeAttachmentRef[]
  /** The message that is answered or forwarded. */
  original: EmailRow | null
  threadUpdate: SendCheckThreadUpdate | null
}>

export const buildSendCheckInput = (source: SendCheckSource): SendCheckInput => {
  const text = sendCheckBody(source.bodyHtml)
  return {
    locale: source.locale,
    now: new Date().toISOString(),
    timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    mode: source.mode,
    from: source.from,
    selfAddresses: [...source.selfAddresses],
    to: [...source.to],
    cc: [...source.cc],
    bcc: [...source.bcc],
    subject: source.subject,
    ...text,
    body: text.body || findAnswersInQuote(source, text.quotedBody),
    bodyFacts: sendCheckBodyFacts(source.bodyHtml, source.attachments, source.original),
    threadUpdate: source.threadUpdate,
    attachments: source.attachments.map(({ filename, mimeType, size, isInline, status }) => ({
      filename,
      mimeType,
      size,
      inline: isInline === true,
      status: status ?? 'existing',
    })),
    original: source.original && describeMessage(source.original),
  }
}

/** Finds what the user has written between the lines of the quote, where some people write all of their answer. */
const findAnswersInQuote = ({ mode, original, bodyHtml }: SendCheckSource, quotedBody: string): string => {
  if (!original || mode === 'new' || mode === 'draft') return ''
  if (!isQuoteEdited({ mode, originMail: original, body: bodyHtml })) return ''
  const given = new Set(sendCheckBody(buildQuoteContent(original, { mode })).quotedBody.split('\n'))
  return quotedBody
    .split('\n')
    .filter(line => !given.has(line))
    .join('\n')
}

/** A text that stays the same as long as the message does, whatever the time. */
export const sendCheckFingerprint = ({ now: _, ...message }: SendCheckInput): string =>
  JSON.stringify(message)

/** The newest message that somebody else has sent into the conversation since the user began to answer. */
export const sendCheckThreadUpdate = (
  original: EmailRow | null,
  startedAt: number,
  messages: readonly EmailRow[],
  selfAddresses: readonly string[],
): SendCheckThreadUpdate | null => {
  if (!original?.threadId) return null
  const isUpdate = (email: EmailRow) =>
    email.accountId === original.accountId &&
    email.threadId === original.threadId &&
    email.id !== original.id &&
    !email.isDraft &&
    !isFromSelf(email.from, selfAddresses) &&
    // An invalid date fails the comparison too.
    Date.parse(email.date) > startedAt
  const [newest] = messages.filter(isUpdate).sort((a, b) => Date.parse(b.date) - Date.parse(a.date))
  return newest ? { ...describeMessage(newest), date: newest.date } : null
}
