// Where a provider's servers deviate from the standards, or cannot be served by this device.

type ServedMailbox = Readonly<{ profile: string; imap?: Readonly<{ host: string }> }>

export type ImapProviderQuirks = Readonly<{
  /**
   * A FETCH of several UIDs leaves out messages that have just arrived. They are returned when asked for
   * alone.
   */
  hidesNewUidsInSets: boolean
  /** The SMTP relay files the Sent copy itself. */
  smtpSavesSent: boolean
  /** The SMTP relay replaces the Message-ID of outgoing mail. */
  rewritesMessageId: boolean
  /** Only the backend can reach the provider. */
  isBackendOnly: boolean
  /** The provider refuses logins from abroad with the same words as a wrong password. */
  refusesForeignLogins: boolean
  /** Paths in lower case. SEARCH does not work in these folders. */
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
 * The key is a profile, or an IMAP host when the entry also applies to servers that the user has entered by hand. Only
 * add what the provider's servers have been seen to do: a wrong `smtpSavesSent` loses every Sent copy. Tests add
 * entries of their own.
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
