import { getDocumentPart } from '#renderer/core/html/dom-access.ts'
import { decodeCharacters } from '#shared/text/html-characters.ts'
import type { CalendarInvitation, EmailRow } from '#shared/types/email.ts'

type Bodies = Pick<EmailRow, 'htmlBody' | 'textBody'>
type InviteEmail = Bodies & Pick<EmailRow, 'calendarInvitation'>

/** An answer says what it has to say without the invitation that it answers. */
const ANSWERS: readonly string[] = ['REPLY', 'COUNTER', 'DECLINECOUNTER']

/** What the reader shows of a message: its own text, or that of its invitation when it has none. */
export const resolveInviteMailBody = (email: InviteEmail): Bodies => {
  const { htmlBody, textBody, calendarInvitation: invitation } = email
  return !invitation || hasText(email) || isAnswer(invitation)
    ? { htmlBody, textBody }
    : descriptionOf(invitation)
}

/** What the invitation says beyond the message's own text. Most programs write the same into both. */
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

/**
 * What programs add to the words when they make plain text of HTML: the addresses of links and pictures, lines and bullets.
 * They also break their lines at different places.
 */
const ADDED_SIGNS = /<(?:https?|mailto|tel):[^<>]*>|\[(?:https?|cid):[^[\]]*\]|[\s_*]+/gi

/** Each of them is looked for in the whole message. */
const MOST_ADDRESSES = 20

/** `includes` takes minutes for long texts of a single letter, and anyone can send them. */
const holdsText = (text: string, part: string): boolean => {
  const beginning = part.slice(0, 100)
  return [text.indexOf(beginning), text.lastIndexOf(beginning)].some(place => text.startsWith(part, place))
}

/** A description can have nothing but the way into the meeting. Some companies wrap the links of their mail in others. */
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
