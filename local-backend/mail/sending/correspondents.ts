// Writes the answers of the sample's people to the user's mail.

import { sameEmail } from '#shared/mail/addresses.ts'
import { SAMPLE_ALIAS } from '../../sample/identities.ts'
import type { Language } from '../../sample/languages/language.ts'
import { snippetOf } from '../../sample/mailbox.ts'
import { answerBodyOf } from '../../sample/message-body.ts'
import { Random } from '../../sample/random.ts'
import type { SampleMessage } from '../../sample/records.ts'
import { wording } from '../../sample/wording.ts'
import type { Mailbox } from '../mailbox.ts'
import { createReplyHeaders, type TravellingMail } from './travelling-mail.ts'

/**
 * Writes an answer from the first recipient who has ever written to the user, in that person's language.
 * Undefined when there is none.
 */
export const createAnswer = (
  mailboxes: readonly Mailbox[],
  mail: TravellingMail,
  recipients: readonly string[],
): TravellingMail | undefined => {
  const [letter] = recipients.flatMap(address => findLetterFrom(mailboxes, address) ?? [])
  if (!letter) return undefined
  const { from, language } = letter
  const random = new Random(mail.date)
  const paragraphs = [
    language.greeting.replace('{name}', shortNameOf(mailboxes[0]?.owner.name ?? '', language)),
    wording(random, language, mail.date)(random.pick(language.replies)),
    language.closing,
    shortNameOf(from.name, language),
  ]
  const isReply = /^re:/i.test(mail.subject) || mail.subject.startsWith(language.replyPrefix)
  return {
    ...createReplyHeaders(mail, from),
    subject: isReply ? mail.subject : language.replyPrefix + mail.subject,
    paragraphs,
    snippet: snippetOf(paragraphs),
    written: answerBodyOf(paragraphs, { ...mail, language }),
    // Inline pictures are needed by the quote.
    attachments: mail.attachments.filter(({ contentId }) => mail.written.html?.includes(`cid:${contentId}`)),
  }
}

const findLetterFrom = (mailboxes: readonly Mailbox[], address: string): SampleMessage | undefined => {
  const ownContacts = [SAMPLE_ALIAS, ...mailboxes.map(({ owner }) => owner)]
  if (ownContacts.some(own => sameEmail(own.address, address))) return undefined
  // Delivered mail does not prove that the sender is a person: it may be a bounce.
  return mailboxes
    .flatMap(({ messages }) => messages)
    .find(({ from, isBulk, references }) => !isBulk && !references && from.address === address.toLowerCase())
}

const shortNameOf = (name: string, { people }: Language): string =>
  people.find(([fullName]) => fullName === name)?.[1] ?? name.split(' ')[0] ?? name
