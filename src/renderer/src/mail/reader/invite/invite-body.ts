import { getDocumentPart } from '#renderer/core/html/dom-access.ts'
import { decodeCharacters } from '#shared/text/html-characters.ts'
import type { CalendarInvitation, EmailRow } from '#shared/types/email.ts'

type Bodies = Pick<EmailRow, 'htmlBody' | 'textBody'>
type InviteEmail = Bodies & Pick<EmailRow, 'calendarInvitation'>

/** The kinds of messages that answer an invitation. The description of the meeting is not shown with them. */
const ANSWERS: readonly string[] = ['REPLY', 'COUNTER', 'DECLINECOUNTER']

/** The text that the reader shows: that of the message, or that of its invitation when the message has none. */
export const resolveInviteMailBody = (email: InviteEmail): Bodies => {
  const { htmlBody, textBody, calendarInvitation: invitation } = email
  return !invitation || hasText(email) || isAnswer(invitation)
    ? { htmlBody, textBody }
    : descriptionOf(invitation)
}

/**
 * The description of the meeting, if it differs from the message's own text. Most programs write the same into both.
 */
export const findFurtherDescription = (email: InviteEmail): Bodies | null => {
  const { calendarInvitation: invitation } = email
  if (!invitation || !hasText(email) || isAnswer(invitation)) return null
  const description = descriptionOf(invitation)
  const words = wordsOf(description)
  const isRepeated = words ? holdsText(wordsOf(email), words) : hasAddressesOf(description, email)
  return isRepeated ? null : description
}

const hasText = ({ htmlBody, textBody }: Bodies): boolean => Boolean(htmlBody?.trim() || textBody?.trim())

const descriptionOf = ({ descriptionHtml, description }: CalendarInvitation): Bodies => ({
  htmlBody: descriptionHtml,
  textBody: description,
})

const isAnswer = ({ method }: CalendarInvitation): boolean => ANSWERS.includes(method)

/** Matches what programs add when they turn HTML into plain text: addresses of links, line breaks and bullets. */
const ADDED_SIGNS = /<(?:https?|mailto|tel):[^<>]*>|\[(?:https?|cid):[^[\]]*\]|[\s_*]+/gi

/** Limits the search, as each address is searched in the whole message. */
const MOST_ADDRESSES = 20

/** Like `text.includes(part)`, which takes minutes for long texts of one letter. Anyone can send such texts. */
const holdsText = (text: string, part: string): boolean => {
  const beginning = part.slice(0, 100)
  return [text.indexOf(beginning), text.lastIndexOf(beginning)].some(place => text.startsWith(part, place))
}

/**
 * Whether the message contains the links of the description, which may consist of them alone. Some companies wrap the
 * links of their mail in others.
 */
const hasAddressesOf = ({ htmlBody: html, textBody: text }: Bodies, email: Bodies): boolean => {
  const written = decodeCharacters(`${email.htmlBody ?? ''}\n${email.textBody ?? ''}`)
  const addresses = html?.trim() ? [] : (text ?? '').matchAll(/[<[](https?:[^<>[\]]*?)\/?[>\]]/gi)
  return Array.from(addresses, ([, address = '']) => address)
    .slice(0, MOST_ADDRESSES)
    .every(
      address =>
        holdsText(written, address) || holdsText(written, encodeURIComponent(address.toWellFormed())),
    )
}

const wordsOf = ({ htmlBody, textBody }: Bodies): string => {
  const text = htmlBody?.trim()
    ? getDocumentPart(new DOMParser().parseFromString(htmlBody, 'text/html'), 'body').textContent
    : (textBody ?? '')
  return text.replace(ADDED_SIGNS, '')
}
