// Mail addresses, as headers and records carry them.

import { listOf, textOf } from '#shared/outside-values.ts'
import { forEachHeaderMark } from './header-quotes.ts'

export type AngleAddress = Readonly<{
  /** Where the opening bracket stands, and the place after the closing one. */
  start: number
  end: number
  address: string
}>

const hasAddressForm = (text: string): boolean =>
  text.indexOf('@') > 0 && !text.endsWith('@') && !/[\s<>]/.test(text)

/** The addresses in angle brackets, in order. */
export const angleAddressesIn = (header: string | null | undefined): readonly AngleAddress[] => {
  const text = textOf(header)
  const found: AngleAddress[] = []
  let open = -1
  forEachHeaderMark(text, (mark, at) => {
    if (mark === '<') open = at
    if (mark !== '>' || open === -1) return
    const address = text.slice(open + 1, at).trim()
    if (hasAddressForm(address)) found.push({ start: open, end: at + 1, address })
    open = -1
  })
  return found
}

/** The one form in which addresses are compared: trimmed, in lower case, without a name; empty when there is none. */
export const bareAddressOf = (text: string | null | undefined): string => {
  const [inBrackets] = angleAddressesIn(text)
  const address = inBrackets?.address ?? textOf(text).trim()
  return hasAddressForm(address) ? address.toLowerCase() : ''
}

/** For keys and comparisons of what is known to be an address alone, such as that of an account or of a colleague. */
export const foldAddress = (address: string): string => address.trim().toLowerCase()

export const sameEmail = (one: string | null | undefined, other: string | null | undefined): boolean => {
  const address = bareAddressOf(one)
  return address !== '' && address === bareAddressOf(other)
}

export const emailDomain = (text: string | null | undefined): string => {
  const address = bareAddressOf(text)
  return address.slice(address.lastIndexOf('@') + 1)
}

/** For what somebody has typed: good enough to write to. */
export const looksLikeEmail = (text: string): boolean => {
  const address = text.trim()
  const [name, domain, ...others] = address.split('@')
  if (!name || !domain || others.length > 0 || address.length > 320) return false
  return domain.includes('.') && !domain.startsWith('.') && !domain.endsWith('.')
}

/** Nobody reads what is sent there. Services write from such an address in the name of people whom the user knows. */
export const isNoReplyAddress = (text: string | null | undefined): boolean => {
  const [mailbox = '', domain = ''] = bareAddressOf(text).split('@')
  const isService = /not?reply|^notifications?$/.test(mailbox.replace(/\+.*|[-_.]/g, ''))
  return isService || /(^|\.)no-?reply\./.test(domain)
}

const CONSUMER_MSA_DOMAIN = /^(outlook|hotmail|live|windowslive|msn)\.(com|[a-z]{2}|com?\.[a-z]{2})$/

/** Whether an Outlook mailbox is one that Microsoft gives to private people. */
export const isConsumerMsaAddress = (
  account: Readonly<{ email?: string | null | undefined; displayEmail?: string | null | undefined }>,
): boolean => CONSUMER_MSA_DOMAIN.test(emailDomain(account.displayEmail) || emailDomain(account.email))

/** Gmail's domains for private people. One mailbox has an address under each. */
export const GMAIL_DOMAINS = ['gmail.com', 'googlemail.com'] as const

/** Gmail delivers to one mailbox whatever dots and "+tag" its name has. They are left out where own addresses meet. */
export const normalizeOwnAddress = (text: string | null | undefined): string => {
  const address = bareAddressOf(text)
  const domain = emailDomain(address)
  if (!GMAIL_DOMAINS.some(gmail => gmail === domain)) return address
  const [name = ''] = address.slice(0, -domain.length - 1).split('+', 1)
  const mailbox = name.replaceAll('.', '')
  return mailbox ? `${mailbox}@${GMAIL_DOMAINS[0]}` : address
}

/** For a comparison with an address of the user: the two name one mailbox, in whatever spelling. */
export const isSameMailbox = (one: string | null | undefined, other: string | null | undefined): boolean => {
  const mailbox = normalizeOwnAddress(one)
  return mailbox !== '' && mailbox === normalizeOwnAddress(other)
}

export const isFromSelf = (from: string | null | undefined, ownAddresses: Iterable<string>): boolean =>
  Iterator.from(ownAddresses).some(own => isSameMailbox(from, own))

/** Rooms and other calendars are invited under an address, but nobody reads mail there. */
export const isCalendarAddress = (text: string | null | undefined): boolean =>
  emailDomain(text).endsWith('.calendar.google.com')

const addressesIn = (text: string | null | undefined): readonly string[] => {
  const inBrackets = angleAddressesIn(text)
  if (inBrackets.length > 0) return inBrackets.map(({ address }) => address)
  return textOf(text)
    .split(/[\s,;]+/)
    .filter(word => word.includes('@'))
}

/** Every address that some header texts name, in lower case. Brackets win within a text. */
export const addressSet = (
  texts: readonly (string | null | undefined)[] | null | undefined,
): ReadonlySet<string> =>
  new Set(
    listOf(texts)
      .flatMap(addressesIn)
      .map(address => address.toLowerCase()),
  )
