// Where a provider's servers depart from the standards.

export type ImapProviderQuirks = Readonly<{
  /** A FETCH of several UIDs leaves out messages that have just arrived; asked for alone, they come. */
  hidesNewUidsInSets: boolean
  /** The SMTP relay files the Sent copy itself. */
  smtpSavesSent: boolean
  /** The SMTP relay replaces the Message-ID of outgoing mail. */
  rewritesMessageId: boolean
}>

const NO_QUIRKS: ImapProviderQuirks = {
  hidesNewUidsInSets: false,
  smtpSavesSent: false,
  rewritesMessageId: false,
}

/**
 * By profile. Enter only what the provider's servers have been seen to do: a wrong `smtpSavesSent` loses every Sent
 * copy. A test enters a profile of its own.
 */
export const PROVIDER_QUIRKS = new Map<string, Partial<ImapProviderQuirks>>()

export const imapProviderQuirks = ({ profile }: Readonly<{ profile: string }>): ImapProviderQuirks => ({
  ...NO_QUIRKS,
  ...PROVIDER_QUIRKS.get(profile),
})
