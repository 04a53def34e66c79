// The few header fields that a message's record needs. They are read here instead of by the MIME parser,
// which takes three times as long per message and reads an invalid date as the present time.

import { isUtf8 } from 'node:buffer'
import iconv from 'iconv-lite'
import type { MessageEnvelopeObject } from 'imapflow'
import libmime from 'libmime'
import addressparser from 'nodemailer/lib/addressparser'
import { angleAddressesIn } from '#shared/mail/addresses.ts'
import { shortenReferences } from '#shared/mail/message-ids.ts'
import { formatRecipient } from '#shared/mail/recipients.ts'
import { type CodecHints, decodeBytes } from './choose-codec.ts'
import { isSingleByte, resolveCodec } from './codecs.ts'
import { parseDate } from './parse-date.ts'
import { fieldValue, readHeader } from './part-walk.ts'
import { UNDECLARED_BYTES } from './repair-charset.ts'

export type HeaderFields = Readonly<{
  subject: string
  from: readonly string[]
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  replyTo: readonly string[]
  /** ISO text. Undefined when the header is missing or invalid. */
  date: string | undefined
  messageId: string | undefined
  inReplyTo: string | undefined
  references: readonly string[]
  /** Whether the sender offers a way to unsubscribe. */
  canUnsubscribe: boolean
}>

const UNSUBSCRIBE_LINK = /<\s*(https?|mailto):/i

type Mailbox = Readonly<{ name?: string | undefined; address?: string | undefined }>

/**
 * Takes a whole message or its header block. `findHints` is only called when a field contains raw 8-bit
 * bytes.
 */
export const readHeaderFields = (raw: Buffer, findHints: () => CodecHints): HeaderFields => {
  const { fields } = readHeader(raw)
  const valuesOf = (name: string): string[] =>
    fields.filter(field => field.name === name).map(field => fieldValue(raw, field))
  const decode = (value = ''): string =>
    UNDECLARED_BYTES.test(value) ? decodeBytes(Buffer.from(value, 'latin1'), undefined, findHints()) : value
  const first = (name: string): string => decode(valuesOf(name)[0])
  const all = (name: string, separator: string): string => decode(valuesOf(name).join(separator))
  return {
    subject: decodeWords(first('subject')),
    from: parseAddresses(first('from')),
    to: parseAddresses(all('to', ', ')),
    cc: parseAddresses(all('cc', ', ')),
    bcc: parseAddresses(all('bcc', ', ')),
    replyTo: parseAddresses(first('reply-to')),
    date: parseDate(first('date')),
    messageId: parseMessageIds(decodeWords(first('message-id')))[0],
    inReplyTo: parseMessageIds(decodeWords(first('in-reply-to'))).join(' ') || undefined,
    references: parseReferences(decodeWords(all('references', ' '))),
    canUnsubscribe: UNSUBSCRIBE_LINK.test(first('list-unsubscribe')),
  }
}

/**
 * An envelope lacks References, without which a reply would leave its conversation, so these are read from
 * the header.
 */
export const readEnvelopeFields = (envelope: MessageEnvelopeObject, raw: Buffer): HeaderFields => {
  const references = readHeader(raw).fields.find(field => field.name === 'references')
  return {
    subject: envelope.subject ?? '',
    from: addresses(envelope.from),
    to: addresses(envelope.to),
    cc: addresses(envelope.cc),
    bcc: addresses(envelope.bcc),
    // Servers fill in the senders when the message has no Reply-To.
    replyTo: isSameList(envelope.replyTo, envelope.from) ? [] : addresses(envelope.replyTo),
    date: parseDate(envelope.date ?? ''),
    messageId: envelope.messageId,
    inReplyTo: envelope.inReplyTo,
    references: parseReferences(fieldValue(raw, references)),
    canUnsubscribe: false,
  }
}

const isSameList = (one: readonly Mailbox[] = [], other: readonly Mailbox[] = []): boolean =>
  one.length === other.length && one.every(({ address }, index) => address === other[index]?.address)

/** The charset of an encoded word can be missing, too small or wrong, just like that of a body. */
const wordDecoder = Object.assign(new libmime.Libmime(), {
  decodeWord(charset: string, encoding: string, text: string): string {
    // A language may follow: "iso-8859-1*de".
    const [label] = charset.split('*')
    const codec = resolveCodec(label)
    if (codec && !isSingleByte(codec)) {
      const decoded = libmime.decodeWord(codec, encoding, text)
      // Programs that count bytes may cut the last letter in two. The other letters are correct all the
      // same.
      if (/[^\0-\x7f\ufffd]/.test(decoded)) return decoded
    }
    const bytes = Buffer.from(libmime.decodeWord('binary', encoding, text), 'latin1')
    if (codec && isSingleByte(codec))
      return isUtf8Instead(bytes, codec) ? bytes.toString() : libmime.decodeWord(charset, encoding, text)
    return decodeBytes(bytes, label, { message: [], preset: [] })
  },
})

/** The bytes of "SOUTĚŽ" or "CAFÉ®" are valid UTF-8 too, but for letters that their own charset lacks. */
const isUtf8Instead = (bytes: Buffer, codec: string): boolean =>
  isUtf8(bytes) && iconv.decode(iconv.encode(bytes.toString(), codec), codec) === bytes.toString()

const decodeWords = (value: string): string => (value.includes('=?') ? wordDecoder.decodeWords(value) : value)

/** Decodes only names: an encoded word in place of an address could imitate any address. */
const parseAddresses = (value: string): string[] => {
  const mailboxes = value ? addressparser(value, { flatten: true }) : []
  return addresses(mailboxes.map(({ name, address }) => ({ name: decodeWords(name), address })))
}

/** An encoded name can contain line breaks, and a reply writes the name into a header again. */
const addresses = (mailboxes: readonly Mailbox[] = []): string[] =>
  mailboxes
    .map(withAddress)
    .flatMap(({ name, address }) => formatRecipient(name?.replace(/[\r\n]+/g, ' '), address) || [])

/**
 * The parser reads "Sales @ Shop <shop@example.com>" as nothing but a name, and no reply to it could be
 * sent.
 */
const withAddress = (mailbox: Mailbox): Mailbox => {
  const { name = '', address } = mailbox
  const [inBrackets, ...others] = address ? [] : angleAddressesIn(name)
  if (!inBrackets || others.length > 0) return mailbox
  return { name: name.slice(0, inBrackets.start), address: inBrackets.address.replace(/^mailto:/i, '') }
}

/** Words outside the angle brackets are comments of a mailer, unless there are no brackets. */
const parseMessageIds = (value: string): readonly string[] =>
  value.match(/<[^<>]+>/g) ?? (value.match(/[^\s<>]+/g) ?? []).map(id => `<${id}>`)

const parseReferences = (value: string): readonly string[] => shortenReferences(parseMessageIds(value))
