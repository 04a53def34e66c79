// Turns typed and pasted text into the entries of a recipient row: bare addresses, or a name and an address.

import { givenNameOf } from '#renderer/components/contacts/given-name.ts'
import { angleAddressesIn } from '#shared/mail/addresses.ts'
import { displayNameOf, formatRecipient } from '#shared/mail/recipients.ts'
import { bareAddresses, cleanAddress, toPlainSeparators } from '../typed-addresses.ts'
import { type ContactSuggestion, isDerivedName } from './suggestion-rows.ts'

/** The finished recipients of a text, and what is still being typed behind them. */
export type TypedRecipients = Readonly<{ parts: readonly string[]; tail: string }>

const NAME_ANGLE_RE = /^([^@]*)<([^<>]*)>$/

/**
 * The entry for a name and an address. Names can come from anybody, and a line break in one would start a header of its
 * own.
 */
export const toNamedEntry = (name: string, address: string): string =>
  formatRecipient(name.replace(/[\p{Control}\u2028\u2029]+/gu, ' '), address)

/** What the fields of a mail's header are called, in the languages of this application. */
const FIELD_NAMES = [
  'from|to|cc|bcc|sender|reply-to|von|an|de|à|cci|para|cco|da|a|ccn|van|aan|od|do|dw|udw|dari|daripada|kepada|sk|skt',
  'от|кому|копия|скрытая копия|发件人|收件人|抄送|密送|寄件者|收件者|副本|密件副本|差出人|宛先',
  '보낸 사람|받는 사람|참조|숨은 참조|จาก|ถึง|สำเนา|สำเนาลับ|प्रेषक|प्रति|प्रतिलिपि|गुप्त प्रतिलिपि',
  'من|إلى|نسخة|نسخة مخفية|מאת|אל|עותק|עותק מוסתר',
]
const FIELD_NAME_RE = new RegExp(`^\\s*(?:${FIELD_NAMES.join('|')})\\s*[:：]\\s*`, 'iu')

/**
 * Removes the name of a header field, which is often copied along with the first person of a line. "Project: Ann"
 * stays, since it is somebody's name.
 */
const removeFieldName = (text: string): string => text.replace(FIELD_NAME_RE, '')

export const recipientFromTyped = (text: string, address: string): string =>
  angleAddressesIn(text)[0]?.address === address
    ? toNamedEntry(displayNameOf(removeFieldName(text)), address)
    : address

/**
 * The entry for a picked suggestion. A name that was made from the address is left out, so that the real one can still
 * be looked up.
 */
export const recipientFromSuggestion = (suggestion: ContactSuggestion): string =>
  toNamedEntry(isDerivedName(suggestion) ? '' : givenNameOf(suggestion), suggestion.email)

/**
 * Cuts a text at commas and semicolons outside quotes and angle brackets. Null when there is none. Unlike in a header,
 * a quote that is not closed counts: the user is still typing the name.
 */
export const splitTypedRecipients = (text: string): TypedRecipients | null => {
  const parts: string[] = []
  let start = 0
  let depth = 0
  let isInQuotes = false
  for (let at = 0; at < text.length; at++) {
    const character = text[at]
    if (character === '"') isInQuotes = !isInQuotes
    else if (isInQuotes) at += character === '\\' ? 1 : 0
    else if (character === '<') depth++
    else if (character === '>') depth = Math.max(0, depth - 1)
    else if (depth === 0 && (character === ',' || character === ';')) {
      parts.push(text.slice(start, at))
      start = at + 1
    }
  }
  return parts.length > 0 ? { parts, tail: text.slice(start) } : null
}

/** Cuts the text for a row that keeps no names. */
export const splitTypedAddresses = (text: string): TypedRecipients | null => {
  const parts = text.split(/[,;]/)
  const tail = parts.pop() ?? ''
  return parts.length > 0 ? { parts, tail } : null
}

export const pastedRecipients = (text: string): readonly string[] =>
  text.split(/[\r\n\t]+/).flatMap(line => readLine(line).entries)

/**
 * Lists the people whom a text names without an address: Ada in "Ada, ben@x.test", one person in "Lovelace, Ada;
 * ben@x.test", and nobody in "Ode, Ben <ben@x.test>". The cells of a table, with tabs between them, are about one
 * person.
 */
export const listNamesWithoutAddress = (text: string): readonly string[] =>
  readLine(toPlainSeparators(text)).openNames

type ReadLine = Readonly<{ entries: readonly string[]; openNames: readonly string[] }>

const readLine = (line: string): ReadLine => {
  const split = splitTypedRecipients(line)
  const entries: string[] = []
  const openNames: string[] = []
  // Collects the parts of a name: "Lovelace, Ada <ada@example.org>" was cut at its comma.
  let nameParts: string[] = []
  const collectNames = () => {
    openNames.push(...nameParts.filter(Boolean))
    nameParts = []
  }
  let end = -1
  for (const segment of split ? [...split.parts, split.tail] : [line]) {
    end += segment.length + 1
    if (!segment.includes('@')) {
      nameParts.push(segment.trim())
      // A semicolon separates people, so a name before it is not the first half of the next one.
      if (line[end] === ';') {
        nameParts = [nameParts.filter(Boolean).join(', ')]
        collectNames()
      }
      continue
    }
    const [, name = '', address] = NAME_ANGLE_RE.exec(segment.trim()) ?? []
    if (address) {
      const fullName = [...nameParts, name.trim()].filter(Boolean).join(', ')
      entries.push(toNamedEntry(removeFieldName(fullName), cleanAddress(address)))
      nameParts = []
    } else {
      entries.push(...bareAddresses(segment))
      collectNames()
    }
  }
  collectNames()
  return { entries, openNames }
}

/**
 * Whether typing would cut the text at a comma in the name of its one recipient, and lose the first half of that name.
 */
export const hasUnquotedCommaInName = (text: string): boolean => {
  const [firstPart] = splitTypedRecipients(text)?.parts ?? []
  return firstPart !== undefined && !firstPart.includes('@') && text.trimEnd().endsWith('>')
}
