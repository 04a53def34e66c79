const LABELS = {
  custom: 'IMAP',
  icloud: 'iCloud Mail',
  naver: 'Naver Mail',
  naver_works: 'Naver Works',
  daum: 'Daum Mail',
  hanmail: 'Hanmail',
  kakao: 'Kakao Mail',
  line_works: 'LINE WORKS',
  yahoo: 'Yahoo Mail',
  yahoo_app_password: 'Yahoo Mail',
  yahoo_jp: 'Yahoo! JAPAN Mail',
  aol: 'AOL Mail',
} as const

/** A kind of account that is reached over IMAP and SMTP. "custom" is one whose servers the user typed in. */
export type ImapProfile = keyof typeof LABELS

export const IMAP_PROFILES = Object.keys(LABELS) as readonly ImapProfile[]

export const isImapSmtpProfileToken = (value: unknown): value is ImapProfile =>
  IMAP_PROFILES.some(profile => profile === value)

/** Returns the account's name until its owner gives it one. */
export const imapProfileLabel = (profile: ImapProfile): string => LABELS[profile]
