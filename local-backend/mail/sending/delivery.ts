// Delivers the mail that the sample user sends, to their other mailboxes only. Nothing here opens a
// connection.

import { emailDomain, sameEmail } from '#shared/mail/addresses.ts'
import { messageOf } from '#shared/outside-values.ts'
import { bodyOf } from '../../sample/message-body.ts'
import type { SampleMessage } from '../../sample/records.ts'
import type { UserStore } from '../../store/user-store.ts'
import { sendAsOf } from '../account-record.ts'
import { ancestorsOf } from '../email-record.ts'
import type { Mailbox } from '../mailbox.ts'
import { mailboxes } from '../mailboxes.ts'
import { createAnswer } from './correspondents.ts'
import { createBounce, type TravellingMail } from './travelling-mail.ts'

export type DeliveryOptions = Readonly<{
  answerDelayMs?: number | undefined
  /** The time until invited people answer. */
  guestAnswerDelayMs?: number | undefined
  /** Adds mail to the inbox of an address that is on a real IMAP server. */
  imapInbox?: Readonly<{ address: string; append(mail: TravellingMail): Promise<void> }> | undefined
}>

type Delivery = {
  options?: DeliveryOptions
  /** Conversations that somebody has answered, by the Message-ID with which they begin. */
  readonly answeredConversations: Set<string>
  /** Pairs of a person and a meeting that they have answered. */
  readonly answeredMeetings: Set<string>
  readonly answerTimers: Set<NodeJS.Timeout>
}

const ANSWER_DELAY_MS = 20_000
const GUEST_ANSWER_DELAY_MS = 10_000
const STAYS_HERE = 'Sample mail never leaves this computer'

const delivery = (store: UserStore): Delivery => {
  const answerTimers = new Set<NodeJS.Timeout>()
  store.onClose(() => {
    for (const timer of answerTimers) clearTimeout(timer)
  })
  return { answeredConversations: new Set(), answeredMeetings: new Set(), answerTimers }
}

/**
 * Starts the delivery. Before that, sent mail is only stored in Sent, which is enough for most tests. Does
 * nothing for a user without sample data.
 */
export const startDelivery = (store: UserStore, options: DeliveryOptions = {}): void => {
  if (store.sample) store.of(delivery).options = options
}

/** Delivers a message. Never rejects: what cannot be delivered bounces. */
export const deliver = async (
  store: UserStore,
  mail: TravellingMail,
  recipients: readonly string[],
): Promise<void> => {
  const { options } = store.of(delivery)
  if (!options) return
  const outside = recipients.filter(
    address => !emailDomain(address).endsWith('.example') && !sameEmail(address, options.imapInbox?.address),
  )
  if (mail.attachments.some(({ mimeType }) => mimeType === 'text/calendar'))
    await planGuestAnswers(store, mail, recipients)
  planAnswer(store, mail, recipients)
  await putIntoInboxes(store, mail, recipients).catch(error =>
    returnToSender(store, mail, `The mail server did not take it: ${messageOf(error)}`),
  )
  if (outside.length > 0)
    await returnToSender(store, mail, `${STAYS_HERE}. It was not delivered to ${outside.join(', ')}.`)
}

/** Delivers a message that a mailbox has just stored in Sent. Recipients do not see the blind copies. */
export const deliverSent = (
  store: UserStore,
  sent: SampleMessage,
  marks: Pick<TravellingMail, 'isAutomatic'> = {},
): void => {
  const { from, to, cc, bcc = [], subject, messageId, date, paragraphs, snippet, attachments } = sent
  const content = { paragraphs, snippet, attachments, written: bodyOf(sent) }
  const mail = { from, to, cc, subject, messageId, date, references: ancestorsOf(sent), ...content, ...marks }
  const recipients = [...to, ...cc, ...bcc].map(({ address }) => address)
  void deliver(store, mail, recipients)
}

/** Adds the mail to the inbox of each recipient, once for each mailbox. */
const putIntoInboxes = async (store: UserStore, mail: TravellingMail, recipients: readonly string[]) => {
  const { imapInbox } = store.of(delivery).options ?? {}
  const { known } = store.of(mailboxes)
  const reached = new Set(
    recipients
      .filter(address => !sameEmail(address, imapInbox?.address))
      .flatMap(address => known.find(mailbox => isReachedAt(mailbox, address)) ?? []),
  )
  const invitation = await readInvitation(mail)
  for (const mailbox of reached) putIntoInbox(mailbox, { ...mail, ...(invitation && { invitation }) })
  if (recipients.some(address => sameEmail(address, imapInbox?.address))) await imapInbox?.append(mail)
}

const readInvitation = async ({ attachments }: TravellingMail) => {
  if (!attachments.some(({ mimeType }) => mimeType === 'text/calendar')) return undefined
  const { readAttachedInvitation } = await import('../invitation-file.ts')
  return readAttachedInvitation(attachments)
}

export const isReachedAt = ({ accountId, provider, owner }: Mailbox, address: string): boolean =>
  sendAsOf({ accountId, provider, address: owner.address }).some(own => sameEmail(own.address, address))

const putIntoInbox = (mailbox: Mailbox, mail: TravellingMail & Pick<SampleMessage, 'invitation'>): void => {
  const conversationIds = [...mail.references, mail.messageId]
  const related = mailbox.messages.find(({ messageId }) => conversationIds.includes(messageId))
  // Gmail keeps mail to oneself as one message with both labels.
  if (mailbox.provider === 'gmail' && related?.messageId === mail.messageId)
    mailbox.update(related.id, { folderIds: [...related.folderIds, mailbox.folderId('inbox')], unread: true })
  else mailbox.deliver({ ...mail, ...(related && { threadId: related.threadId }) })
}

const returnToSender = (store: UserStore, mail: TravellingMail, reason: string): Promise<void> =>
  sendBack(store, createBounce(mail, reason))

/** Delivers a bounce or an answer, which must not cause further ones. */
const sendBack = (store: UserStore, mail: TravellingMail): Promise<void> => {
  const recipients = mail.to.map(({ address }) => address)
  return putIntoInboxes(store, mail, recipients).catch(error =>
    console.error(`A sample message could not be delivered: ${messageOf(error)}`),
  )
}

const planAnswer = (store: UserStore, mail: TravellingMail, recipients: readonly string[]): void => {
  const { options, answeredConversations } = store.of(delivery)
  const [conversation = mail.messageId] = mail.references
  if (mail.isAutomatic || answeredConversations.has(conversation)) return
  const answer = createAnswer(store.of(mailboxes).known, mail, recipients)
  if (!answer) return
  answeredConversations.add(conversation)
  sendBackLater(store, answer, options?.answerDelayMs ?? ANSWER_DELAY_MS)
}

/** Lets each invited person answer once. */
const planGuestAnswers = async (store: UserStore, mail: TravellingMail, recipients: readonly string[]) => {
  const { options, answeredMeetings } = store.of(delivery)
  const { createGuestAnswers } = await import('./invited-guests.ts')
  const { known } = store.of(mailboxes)
  const people = recipients.filter(
    address =>
      emailDomain(address).endsWith('.example') &&
      !sameEmail(address, options?.imapInbox?.address) &&
      !known.some(mailbox => isReachedAt(mailbox, address)),
  )
  for (const { meeting, answer } of createGuestAnswers(mail, people)) {
    if (answeredMeetings.has(meeting)) continue
    answeredMeetings.add(meeting)
    sendBackLater(store, answer, options?.guestAnswerDelayMs ?? GUEST_ANSWER_DELAY_MS)
  }
}

const sendBackLater = (store: UserStore, answer: TravellingMail, delayMs: number): void => {
  const { answerTimers } = store.of(delivery)
  const timer = setTimeout(() => {
    answerTimers.delete(timer)
    void sendBack(store, { ...answer, date: Date.now() })
  }, delayMs)
  answerTimers.add(timer.unref())
}
