// Turns the sorted mail into cards.

import { t } from '#main/foundation/translations.ts'
import { htmlToText } from '#main/mail-api/direct/mime/decode-message.ts'
import { buildReplySubject } from '#shared/mail/reply-subject.ts'
import { omitUndefined, wordOf } from '#shared/read-fields.ts'
import { cutText } from '#shared/text/cut.ts'
import type {
  CardHomeCard,
  CardHomeDraft,
  CardHomeEmail,
  CardHomeSection,
  CardHomeSummary,
} from '#shared/types/card-home.ts'
import type { TriageDraft, TriageEmail, TriageItem, TriageResponse } from './triage-answer.ts'

/**
 * The id goes into the summary as it is and is also part of the translation keys for label and
 * subtitle, so a new id needs both texts.
 */
type SectionId = CardHomeSection['id']
type Action = CardHomeCard['aiAction']
/**
 * The keys under which a TriageResponse holds its four lists of items.
 */
type ItemList = 'quickWin' | 'needsYou' | 'justArchive' | 'cleanup'

/**
 * The order of the rows is the order of the sections on screen data, because the summary is mapped
 * from this table and Promise.all keeps the order of its input.
 */
const SECTIONS: readonly (readonly [SectionId, emoji: string, ItemList])[] = [
  ['quick_wins', '⚡', 'quickWin'],
  ['needs_you', '✍️', 'needsYou'],
  ['just_archive', '📥', 'justArchive'],
  ['cleanup', '🧹', 'cleanup'],
]

/** Items that the user has already dealt with. */
const TERMINAL_STATES: readonly string[] = ['replied', 'archived', 'unsubscribed', 'dismissed']

/**
 * The estimated effort for one card of each action. The Record type makes the type check demand an
 * entry for every action, so the sum in adaptTriageResponse cannot meet an undefined value.
 */
const ACTION_SECONDS: Readonly<Record<Action, number>> = {
  send: 30,
  ai_generate: 120,
  archive: 5,
  delete: 5,
  unsubscribe: 10,
}
const SNIPPET_LENGTH = 80

/**
 * Converts the sections side by side, and within each one its items too. One conversion that
 * rejects, such as that of an HTML draft, rejects the whole summary.
 */
export const adaptTriageResponse = async (triage: TriageResponse): Promise<CardHomeSummary> => {
  const sections = await Promise.all(
    SECTIONS.map(async ([id, emoji, list]): Promise<CardHomeSection> => {
      // The comparison is exact, so an item with an empty or unknown state stays open and is
      // shown.
      const open = triage[list].filter(({ state }) => !TERMINAL_STATES.includes(state))
      const cards = await Promise.all(open.map(item => toCard(id, item)))
      return {
        id,
        label: t(`vivazaviz.${id}.label`),
        subtitle: t(`vivazaviz.${id}.subtitle`),
        emoji,
        cards: cards.filter(card => card !== undefined),
      }
    }),
  )
  // Totals are taken from the finished sections, after toCard has left out items without messages,
  // so that the count and the time match the cards that are shown.
  const cards = sections.flatMap(section => section.cards)
  // Two "send" cards and one "archive" card take 30 + 30 + 5 = 65 seconds, which is rounded up to
  // 2 minutes. Without cards the estimate is 0.
  const seconds = cards.reduce((sum, { aiAction }) => sum + ACTION_SECONDS[aiAction], 0)
  return {
    greeting: t('vivazaviz.greeting'),
    description: t('vivazaviz.description', { n: cards.length }),
    timeEstimateMinutes: Math.ceil(seconds / 60),
    generatedAt: triage.asOf,
    sections,
    pipelineHealth: triage.pipelineHealth,
    bootstrap: triage.bootstrap,
    classifiedCount: triage.classifiedCount,
    accountCount: triage.accountCount,
  }
}

/** Returns the beginning of a text, as lists show it. */
export const snippetOf = (text: string): string => cutText(text, SNIPPET_LENGTH)

/**
 * Gives undefined for an item without a usable message, and adaptTriageResponse then filters it
 * out.
 */
const toCard = async (section: SectionId, item: TriageItem): Promise<CardHomeCard | undefined> => {
  const emails = emailsOf(item)
  if (emails.length === 0) return undefined
  const { id, summary } = item
  const draft = await toDraft(item.draft, item.subject)
  const aiAction = actionOf(section, item)
  // The lists are not mixed: direction options count only when there are no options at all.
  // Choices with an empty id are removed after this decision, so options that all lack an id leave
  // no choices.
  const choices = item.options.length > 0 ? item.options : item.directionOptions
  return {
    id,
    aiAction,
    aiReason: summary,
    ...(summary && { aiSummary: summary, aiSummaryShort: summary }),
    emails,
    ...(draft && { draft }),
    aiChoices: choices.filter(choice => choice.id !== ''),
    ...(section === 'cleanup' && {
      cleanupAction: {
        type: aiAction === 'delete' ? 'delete' : 'unsubscribe',
        reason: item.cleanupReason,
        isSafe: item.isSafeToUnsubscribe,
        ...item.unsubscribe,
      },
    }),
  }
}

/**
 * Only cleanup looks at the item itself. There, everything but "delete" in any letter case, even a
 * missing action type, becomes "unsubscribe".
 */
const actionOf = (section: SectionId, { actionType }: TriageItem): Action => {
  switch (section) {
    case 'quick_wins':
      return 'send'
    case 'needs_you':
      return 'ai_generate'
    case 'just_archive':
      return 'archive'
    case 'cleanup':
      return actionType.toLowerCase() === 'delete' ? 'delete' : 'unsubscribe'
  }
}

/** Returns the messages of an item. Details that a message lacks are taken from the item. */
const emailsOf = (item: TriageItem): readonly CardHomeEmail[] => {
  if (item.emails.length > 0) return item.emails.flatMap(email => toEmail(email, item))
  // NO_DETAILS is spread last to supply the fields that an item does not have. The item's own
  // emailId then decides whether there is a message.
  return toEmail({ ...item, ...NO_DETAILS }, item)
}

/**
 * With hasAttachments set to false here, toEmail does not go on to count the attachments.
 */
const NO_DETAILS = {
  to: [],
  cc: [],
  bcc: [],
  references: [],
  snippet: '',
  hasAttachments: false,
  attachments: [],
} satisfies Partial<TriageEmail>

/**
 * Returns a list of one or none, so that flatMap in emailsOf drops messages without an id.
 */
const toEmail = (email: TriageEmail, item: TriageItem): readonly CardHomeEmail[] => {
  if (!email.emailId) return []
  const { sender, senderEmail, references, attachments } = email
  // The fallbacks use ?? because parsePlace leaves these fields undefined when they are missing.
  // Subject, sender and date are taken from the message alone.
  return [
    {
      id: email.emailId,
      messageId: email.messageId ?? item.messageId ?? '',
      ...omitUndefined({
        threadId: email.threadId ?? item.threadId,
        conversationId: email.conversationId ?? item.conversationId,
      }),
      accountId: email.accountId ?? item.accountId ?? '',
      accountEmail: email.accountEmail ?? item.accountEmail ?? '',
      platform: wordOf(['outlook', 'imap'], email.platform ?? item.platform) ?? 'gmail',
      folderId: email.folderId ?? item.folderId ?? 'INBOX',
      subject: email.subject,
      from: { name: sender.trim() ? sender : senderEmail, email: senderEmail },
      to: email.to,
      cc: email.cc,
      bcc: email.bcc,
      receivedAt: email.receivedAt,
      snippet: email.snippet,
      bodyText: '',
      hasAttachments: email.hasAttachments ?? attachments.length > 0,
      attachments,
      ...(references.length > 0 && { references }),
    },
  ]
}

const toDraft = async (draft: TriageDraft, subject: string): Promise<CardHomeDraft | undefined> => {
  const { to, cc, bcc, bodyHtml, contentType } = draft
  // Recipients or a subject alone do not make a draft.
  if (!draft.bodyText && !bodyHtml) return undefined
  // Plain text takes precedence, and HTML is converted only when it is empty. The parser gives
  // empty strings for missing texts, hence || and not ??.
  const bodyText = draft.bodyText || (await htmlToText(bodyHtml))
  return {
    to,
    cc,
    bcc,
    subject: draft.subject || buildReplySubject(subject),
    bodyText,
    ...(bodyHtml && { bodyHtml }),
    snippet: snippetOf(bodyText),
    contentType: contentType ?? (bodyHtml ? 'text/html' : 'text/plain'),
  }
}
