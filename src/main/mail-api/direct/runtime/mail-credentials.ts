// The login of an IMAP account and its servers. The backend's answer and the stored file have the same
// fields.

import { recordOf } from '#shared/outside-values.ts'

export type MailEndpoint = Readonly<{
  host: string
  port: number
  /** "implicit" means TLS from the first byte, "starttls" an upgrade after the greeting. */
  tls: 'implicit' | 'starttls'
}>

export type MailCredentials = Readonly<{
  account_id: string
  email: string
  /** The name of a provider's preset, or "custom". */
  profile: string
  username: string
  password: string
  /** Changes when the backend replaces the login. */
  credential_generation: number
  preset_revision: number
  imap: MailEndpoint
  smtp: MailEndpoint
  /** Which parts of a message the provider's SEARCH covers reliably. */
  search_scope: 'full' | 'headers' | 'none'
  /**
   * "bounded" means that the provider shows only the newest part of a folder, so messages below it have not
   * been deleted.
   */
  sync_window: 'full' | 'bounded'
  /** Character sets to try for text that declares none. */
  charset_hints: readonly string[]
}>

const HIGHEST_PORT = 65_535
const HOST = /^[^\s\p{Cc}/]{1,253}$/u
const CHARSET_LABEL = /^[\w.:+-]{1,64}$/

/** Throws for anything but a complete record of this account. The error never contains a value. */
export const parseMailCredentials = (body: unknown, accountId: string): MailCredentials => {
  const fields = recordOf(body)
  return {
    account_id: parseChoice(fields.account_id, [accountId]),
    email: parseText(fields.email),
    profile: parseText(fields.profile),
    username: parseText(fields.username) || refuse(),
    password: parseText(fields.password) || refuse(),
    credential_generation: parseWholeNumber(fields.credential_generation, 1),
    preset_revision: parseWholeNumber(fields.preset_revision),
    imap: parseEndpoint(fields.imap),
    smtp: parseEndpoint(fields.smtp),
    search_scope: parseChoice(fields.search_scope, ['full', 'headers', 'none']),
    sync_window: parseChoice(fields.sync_window, ['full', 'bounded']),
    charset_hints: parseCharsetHints(fields.charset_hints),
  }
}

const parseEndpoint = (value: unknown): MailEndpoint => {
  const { host, port, tls } = recordOf(value)
  return {
    host: parseMatch(host, HOST),
    port: parseWholeNumber(port, 1, HIGHEST_PORT),
    tls: parseChoice(tls, ['implicit', 'starttls']),
  }
}

/** A backend that is older than this field leaves it out. */
const parseCharsetHints = (value: unknown = []): readonly string[] =>
  Array.isArray(value) ? value.map(label => parseMatch(label, CHARSET_LABEL)) : refuse()

const parseText = (value: unknown): string => (typeof value === 'string' ? value : refuse())

const parseMatch = (value: unknown, pattern: RegExp): string =>
  typeof value === 'string' && pattern.test(value) ? value : refuse()

const parseWholeNumber = (value: unknown, lowest = -Infinity, highest = Infinity): number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= lowest && value <= highest
    ? value
    : refuse()

const parseChoice = <const Choice>(value: unknown, choices: readonly Choice[]): Choice =>
  choices.find(choice => choice === value) ?? refuse()

const refuse = (): never => {
  throw new Error('Invalid mailbox credential response')
}
