// The mail servers of well-known providers that devices can reach with a password. Providers that need the
// hosted backend are left out.

import type { ImapProfile } from '#shared/mail/imap-profiles.ts'
import type { MailServer } from './imap-accounts.ts'

/**
 * Both servers have the form that an `ImapLogin` takes, so they can be used in one unchanged.
 */
export type ImapPreset = Readonly<{
  profile: ImapProfile
  imap: MailServer
  smtp: MailServer
  helpUrl: string
}>

const SUBMISSION_PORT = 587

/**
 * A host does not identify a profile: `daum` and `hanmail` share their servers, as do
 * `naver_works` and `line_works`. Only the SMTP port varies by row, as IMAP uses 993 throughout.
 */
const SERVERS: readonly (readonly [
  ImapProfile,
  imap: string,
  smtp: string,
  smtpPort: number,
  help: string,
])[] = [
  ['icloud', 'imap.mail.me.com', 'smtp.mail.me.com', 587, 'https://support.apple.com/icloud'],
  ['naver', 'imap.naver.com', 'smtp.naver.com', 587, 'https://help.naver.com'],
  ['naver_works', 'imap.worksmobile.com', 'smtp.worksmobile.com', 465, 'https://help.worksmobile.com'],
  ['daum', 'imap.daum.net', 'smtp.daum.net', 465, 'https://cs.daum.net'],
  ['hanmail', 'imap.daum.net', 'smtp.daum.net', 465, 'https://cs.daum.net'],
  ['kakao', 'imap.kakao.com', 'smtp.kakao.com', 465, 'https://cs.kakao.com'],
  ['line_works', 'imap.worksmobile.com', 'smtp.worksmobile.com', 465, 'https://help.worksmobile.com'],
  ['yahoo_app_password', 'imap.mail.yahoo.com', 'smtp.mail.yahoo.com', 465, 'https://help.yahoo.com'],
  ['yahoo_jp', 'imap.mail.yahoo.co.jp', 'smtp.mail.yahoo.co.jp', 465, 'https://support.yahoo-net.jp'],
]

/**
 * The SMTP port decides the kind of TLS. `naver` with 587 gets "starttls", which begins in plain
 * text and then upgrades, while `kakao` with 465 gets "implicit".
 */
export const IMAP_PRESETS: readonly ImapPreset[] = SERVERS.map(([profile, imap, smtp, port, helpUrl]) => ({
  profile,
  imap: { host: imap, port: 993, tls: 'implicit' },
  smtp: { host: smtp, port, tls: port === SUBMISSION_PORT ? 'starttls' : 'implicit' },
  helpUrl,
}))

/**
 * Undefined for null and for a profile without a row, such as "custom".
 */
export const findPreset = (profile: ImapProfile | null): ImapPreset | undefined =>
  IMAP_PRESETS.find(preset => preset.profile === profile)
