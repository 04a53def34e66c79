// Mail addresses, as headers and records carry them.

import { listOf, textOf } from '#shared/outside-values.ts'
import { forEachHeaderMark } from './header-quotes.ts'

export type AngleAddress = Readonly<{
  /** Place of the opening bracket; `end` is the place after the closing one. */
  start: number
  end: number
  address: string
}>

const hasAddressForm = (text: string): boolean =>
  text.indexOf('@') > 0 && !text.endsWith('@') && !/[\s<>]/.test(text)

/** Lists the addresses in angle brackets, in their order. */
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

/**
 * Returns the form in which addresses are compared: trimmed, in lower case, without a name. Empty when there
 * is no address.
 */
export const bareAddressOf = (text: string | null | undefined): string => {
  const [inBrackets] = angleAddressesIn(text)
  const address = inBrackets?.address ?? textOf(text).trim()
  return hasAddressForm(address) ? address.toLowerCase() : ''
}

/**
 * Folds a text that is known to be an address alone, such as that of an account or of a colleague, for keys
 * and comparisons.
 */
export const foldAddress = (address: string): string => address.trim().toLowerCase()

export const sameEmail = (one: string | null | undefined, other: string | null | undefined): boolean => {
  const address = bareAddressOf(one)
  return address !== '' && address === bareAddressOf(other)
}

export const emailDomain = (text: string | null | undefined): string => {
  const address = bareAddressOf(text)
  return address.slice(address.lastIndexOf('@') + 1)
}

/** Whether what somebody has typed is good enough to write to. */
export const looksLikeEmail = (text: string): boolean => {
  const address = text.trim()
  const [name, domain, ...others] = address.split('@')
  if (!name || !domain || others.length > 0 || address.length > 320) return false
  return domain.includes('.') && !domain.startsWith('.') && !domain.endsWith('.')
}

/**
 * Whether nobody reads what is sent to the address. Services write from such addresses in the name of people
 * whom the user knows.
 */
export const isNoReplyAddress = (text: string | null | undefined): boolean => {
  const [mailbox = '', domain = ''] = bareAddressOf(text).split('@')
  const isService = /not?reply|^notifications?$/.test(mailbox.replace(/\+.*|[-_.]/g, ''))
  return isService || /(^|\.)no-?reply\./.test(domain)
}

const CONSUMER_MSA_DOMAIN = /^(outlook|hotmail|live|windowslive|msn)\.(com|[a-z]{2}|com?\.[a-z]{2})$/

/** Whether an Outlook account is one that Microsoft gives to private people. */
export const isConsumerMsaAddress = (
  account: Readonly<{ email?: string | null | undefined; displayEmail?: string | null | undefined }>,
): boolean => CONSUMER_MSA_DOMAIN.test(emailDomain(account.displayEmail) || emailDomain(account.email))

/** Gmail's domains for private people. Each Gmail user has an address under both. */
export const GMAIL_DOMAINS = ['gmail.com', 'googlemail.com'] as const

/**
 * Returns one spelling for all addresses that reach the same user. Gmail ignores dots and a "+tag" in the
 * name. For comparisons with the user's own addresses.
 */
export const normalizeOwnAddress = (text: string | null | undefined): string => {
  const address = bareAddressOf(text)
  const domain = emailDomain(address)
  if (!GMAIL_DOMAINS.some(gmail => gmail === domain)) return address
  const [name = ''] = address.slice(0, -domain.length - 1).split('+', 1)
  const mailbox = name.replaceAll('.', '')
  return mailbox ? `${mailbox}@${GMAIL_DOMAINS[0]}` : address
}

/**
 * Whether two addresses reach the same user, in whatever spelling. For comparisons with the user's own
 * addresses.
 */
export const isSameMailbox = (one: string | null | undefined, other: string | null | undefined): boolean => {
  const mailbox = normalizeOwnAddress(one)
  return mailbox !== '' && mailbox === normalizeOwnAddress(other)
}

export const isFromSelf = (from: string | null | undefined, ownAddresses: Iterable<string>): boolean =>
  Iterator.from(ownAddresses).some(own => isSameMailbox(from, own))

/**
 * Whether the address is that of a room or another calendar. It can be invited, but nobody reads mail there.
 */
export const isCalendarAddress = (text: string | null | undefined): boolean =>
  emailDomain(text).endsWith('.calendar.google.com')

const addressesIn = (text: string | null | undefined): readonly string[] => {
  const inBrackets = angleAddressesIn(text)
  if (inBrackets.length > 0) return inBrackets.map(({ address }) => address)
  return textOf(text)
    .split(/[\s,;]+/)
    .filter(word => word.includes('@'))
}

/**
 * Collects all addresses in some header texts, in lower case. In a text with angle brackets only those
 * count.
 */
export const addressSet = (
  texts: readonly (string | null | undefined)[] | null | undefined,
): ReadonlySet<string> =>
  new Set(
    listOf(texts)
      .flatMap(addressesIn)
      .map(address => address.toLowerCase()),
  )
