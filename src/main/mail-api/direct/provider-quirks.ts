// Where a provider's servers depart from the standards, or from what this device can serve.

type ServedMailbox = Readonly<{ profile: string; imap?: Readonly<{ host: string }> }>

export type ImapProviderQuirks = Readonly<{
  /** A FETCH of several UIDs leaves out messages that have just arrived; asked for alone, they come. */
  hidesNewUidsInSets: boolean
  /** The SMTP relay files the Sent copy itself. */
  smtpSavesSent: boolean
  /** The SMTP relay replaces the Message-ID of outgoing mail. */
  rewritesMessageId: boolean
  /** Only the backend reaches it. */
  isBackendOnly: boolean
  /** It refuses logins from abroad in the words for a wrong password. */
  refusesForeignLogins: boolean
  /** Paths in lower case. SEARCH does not look into these. */
  unsearchableFolders: readonly string[]
}>

const NO_QUIRKS: ImapProviderQuirks = {
  hidesNewUidsInSets: false,
  smtpSavesSent: false,
  rewritesMessageId: false,
  isBackendOnly: false,
  refusesForeignLogins: false,
  unsearchableFolders: [],
}

/**
 * By profile, or by IMAP host when it also holds for servers that the user has entered by hand. Enter only what the
 * provider's servers have been seen to do: a wrong `smtpSavesSent` loses every Sent copy. A test enters one of its own.
 */
export const PROVIDER_QUIRKS = new Map<string, Partial<ImapProviderQuirks>>([
  ['yahoo', { isBackendOnly: true }],
  ['aol', { isBackendOnly: true }],
  ['naver', { refusesForeignLogins: true }],
  ['daum', { refusesForeignLogins: true }],
  ['hanmail', { refusesForeignLogins: true }],
  ['kakao', { refusesForeignLogins: true }],
  ['yahoo_jp', { refusesForeignLogins: true }],
  ['imap.mail.yahoo.com', { unsearchableFolders: ['bulk', 'bulk mail'] }],
])

export const imapProviderQuirks = ({ profile, imap }: ServedMailbox): ImapProviderQuirks => ({
  ...NO_QUIRKS,
  ...PROVIDER_QUIRKS.get(profile),
  ...(imap && PROVIDER_QUIRKS.get(imap.host.toLowerCase())),
})
