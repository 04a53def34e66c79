// The message that is reviewed: plain texts, and counts of what they do not show.

import { isGiven, MAX_LISTED_ADDRESSES, previewFields, type SendCheckPreviewMessage } from './fields.ts'

export type SendCheckAttachment = Readonly<{
  filename: string
  mimeType: string
  size: number
  inline: boolean
  /** State of the upload. */
  status: string
}>

/** Facts about the body that its plain text does not show. */
export type SendCheckBodyFacts = Readonly<{
  inlineImageCount: number
  invalidLinkCount: number
  missingInlineImageCount: number
  /** Hosts in a private network to which links lead. */
  internalLinkHosts: readonly string[]
}>

export type SendCheckThreadUpdate = SendCheckPreviewMessage & Readonly<{ date: string }>

export type SendCheckDraft = Readonly<{
  locale: string
  now: string
  timeZone: string
  mode: string
  from: string
  selfAddresses: readonly string[]
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  subject: string
  body: string
  quotedBody: string
  signature: string
  /** The message to which this one is an answer. */
  original: SendCheckPreviewMessage | null
  attachments: readonly SendCheckAttachment[]
  bodyFacts?: SendCheckBodyFacts
  /** The newest message that has arrived in the conversation meanwhile. */
  threadUpdate?: SendCheckThreadUpdate
}>

/** What the composer sends to a review. */
export type SendCheckInput = Omit<SendCheckDraft, 'bodyFacts' | 'threadUpdate'> &
  Readonly<{ bodyFacts: SendCheckBodyFacts; threadUpdate: SendCheckThreadUpdate | null }>

const MAX_FILES = 100

const { object, text, strings, count, flag, array, message } = previewFields

type Recipients = Pick<SendCheckPreviewMessage, 'to' | 'cc'>

const shortenRecipients = <Message extends Recipients>(written: Message): Message => ({
  ...written,
  to: written.to.slice(0, MAX_LISTED_ADDRESSES),
  cc: written.cc.slice(0, MAX_LISTED_ADDRESSES),
})

/**
 * Cuts the lists of mail to hundreds of people to what a review takes. Longer ones would be refused, and the
 * message with them.
 */
export const shortenSendCheckLists = <Draft extends SendCheckDraft | SendCheckInput>(
  draft: Draft,
): Draft => ({
  ...shortenRecipients(draft),
  bcc: draft.bcc.slice(0, MAX_LISTED_ADDRESSES),
  original: draft.original && shortenRecipients(draft.original),
  attachments: draft.attachments.slice(0, MAX_FILES),
  ...(draft.threadUpdate && { threadUpdate: shortenRecipients(draft.threadUpdate) }),
})

/** Keeps only the fields of `SendCheckDraft`. */
export const parseSendCheckDraft = (value: unknown): SendCheckDraft => {
  const draft = object(value)
  const attachments = array(draft.attachments, MAX_FILES)
  return {
    locale: text(draft.locale, 30),
    now: text(draft.now, 50),
    timeZone: text(draft.timeZone, 100),
    mode: text(draft.mode, 30),
    from: text(draft.from, 1024),
    selfAddresses: strings(draft.selfAddresses),
    to: strings(draft.to),
    cc: strings(draft.cc),
    bcc: strings(draft.bcc),
    subject: text(draft.subject),
    body: text(draft.body),
    quotedBody: text(draft.quotedBody),
    signature: text(draft.signature),
    original: isGiven(draft.original) ? message(draft.original) : null,
    attachments: attachments.map(parseAttachment),
    ...(isGiven(draft.bodyFacts) && { bodyFacts: parseBodyFacts(draft.bodyFacts) }),
    ...(isGiven(draft.threadUpdate) && { threadUpdate: parseThreadUpdate(draft.threadUpdate) }),
  }
}

const parseAttachment = (value: unknown): SendCheckAttachment => {
  const { filename, mimeType, size, inline, status } = object(value)
  return {
    filename: text(filename, 1024),
    mimeType: text(mimeType, 200),
    size: count(size),
    inline: flag(inline),
    status: text(status, 40),
  }
}

const parseBodyFacts = (value: unknown): SendCheckBodyFacts => {
  const facts = object(value)
  return {
    inlineImageCount: count(facts.inlineImageCount),
    invalidLinkCount: count(facts.invalidLinkCount),
    missingInlineImageCount: count(facts.missingInlineImageCount),
    internalLinkHosts: strings(facts.internalLinkHosts, 100),
  }
}

const parseThreadUpdate = (value: unknown): SendCheckThreadUpdate => ({
  ...message(value),
  date: text(object(value).date, 50),
})
